#pragma once

#include "app/panel/TrayMenu.h"
#include "app/tray/TrayIcon.h"
#include "app/tray/TrayIconAnimation.h"
#include "engine/KsPreset.h"
#include "foundation/Alerts.h"
#include "foundation/ApplicationSettings.h"
#include "foundation/ErrorMessageCallback.h"
#include "gui/toolkit/boxes/DialogBoxW.h"
#include "gui/toolkit/window/BContentBase.h"
#include "midi/master/KsMasterListener.h"
#include "netmidi/NetMIDIFactoryBase.h"
#include "netmidi/NetworkProtocol.h"
#include "platform/lock.h"
#include "qtmnp/discovery/NetMidiDirectoryListener.h"
#include "qtmnp/hub/NetMidiConnectionListener.h"

#include <atomic>
#include <functional>
#include <map>
#include <utility>
#include <vector>

class ActivePresetsPersistence;
struct NotificationSwitch;

// What fills the main window of a hub, whatever it shows: turns the numbers of menus, buttons and pages into
// deeds.
//
// All of it lives on the message thread. What other threads report is handed over with runOnMessageThread().
class BContentPanel : public BContentBase,
                      public juce::FileDragAndDropTarget,
                      protected Tarv::ErrorMessageCallback,
                      protected Tr::KsMasterListener,
                      protected Tr::NetMidiConnectionListener,
                      protected Tr::NetMIDIFactoryBase::Listener,
                      protected Tarv::Alerts::Listener,
                      private Tr::NetMidiDirectoryListener,
                      private Tarv::ApplicationSettings::Listener,
                      private DialogBoxW::Callback,
                      private Tr::TrayIcon::Listener,
                      private juce::Timer
{
public:
    // The function opens ports and network. It is called once, soon after the window has appeared.
    explicit BContentPanel (std::function<void()> startHub);
    ~BContentPanel() override;

    // --- Start and end (BContentPanelStartup.cpp) -------------------------------------------------------

    void buildUI() override;
    bool startUp() override;
    void postStart() override;
    void prepareShutdown() override;

    // --- Commands (BContentPanelCommands.cpp) -----------------------------------------------------------

    // Carries out the command or opens the page of this number. Any thread; on others than the message thread
    // it happens soon, and of several the last one counts.
    void doCommand (int id, const Tarv::BString& argument = {});

    // Soon, in the order in which they come. Any thread.
    void runOnMessageThread (std::function<void()> function);

    // An alert's button with the action "show.530" opens page 530, "show.500.NAME" page 500 with an argument.
    void runAlertAction (const Tarv::BString& action);

    // --- Settings as a file (BContentPanelSettingsTransfer.cpp) ----------------------------------------

    // These ask for the file, and return at once.
    void importSettings();
    void exportSettings();

    static void importSettingsFrom (const juce::File& file);
    static void exportSettingsTo (const juce::File& file);

    // Twenty virtual ports for devices of a partner, each with a route back to itself: removes the routes, or
    // makes all (BContentPanelOstrelPorts.cpp). Adds to the status what it did. Nothing calls this yet.
    static void updateOstrelPorts (Tarv::BString& status, bool createWhenMissing = true);

    // --- Notices, and the icon that they come from (BContentPanelTray.cpp) -----------------------------

    // The subject is the peer whom it is about. It goes with him, and with nobody whose name is in the text.
    void showTrayNotice (const Tarv::BString& text, const Tarv::BString& subject);
    void withdrawTrayNotices (const Tarv::BString& subject);

    // On the desktop, where it can be seen.
    bool hasIcon() const { return trayIcon.isAdded(); }

    // Also by a right press anywhere in the window.
    void showWindowMenu();

    void windowMinimisationChanged (bool isMinimised) override;

protected:
    // Once, before the hub starts.
    virtual void migrateSettings() {}

    virtual void openPage (int id, const Tarv::BString& argument);

    void settingsParsed() override;

    // Whether a menu may hold what the icon's does.
    virtual void fillTrayMenu (Tr::BMenu& menu, bool isForTray);

    void onAlertAction (const Tarv::BString& id, const Tarv::BString& action) override;

    // Whether the log view has anything to show.
    virtual bool hasLogText() const { return false; }

    void handleAsyncUpdate() override;

    // --- Connections (BContentPanelConnections.cpp) ----------------------------------------------------

    // Names the boxes and alerts about a peer of the protocol; empty for an empty name.
    static Tarv::BString devicePromptId (const Tarv::BString& protocolId, const Tarv::BString& peer);

    // What was asked or said about the peer is over.
    void closeDevicePrompts (const Tarv::BString& protocolId, const Tarv::BString& peer);

    // Somebody waits to be let in: brings the window up when the user doesn't see it.
    void notifyIncomingConnection (const Tarv::BString& protocolId, const Tarv::BString& peer);

    // The connections have changed. Any thread.
    void updateTrayStateSoon();

    // --- Notices (BContentPanelNotices.cpp) -------------------------------------------------------------

    // Whether the user wants to hear that a device came or went.
    virtual bool shouldNotifyAvailability (const Tarv::BString& peer, bool isAvailable, bool isTarvBox,
                                           const Tarv::BString& protocolId) const;

    static constexpr auto ownProtocol = Tr::NetworkProtocol::own;

    TrayMenuOptions options;
    Tr::TrayIcon trayIcon;
    bool startedUp = false;
    bool closing = false;
    Tarv::BString lastRunVersion; // of the program that wrote the settings

private:
    bool isInterestedInFileDrag (const juce::StringArray&) override { return true; }

    void onMessage (int level, const Tarv::BString& text) override;
    void projectLoaded (const Tarv::BString& fileName) override;
    void projectClosing() override;
    void projectClosed() override;
    void restorePlace();
    void refreshMenuPresets();
    void leaveLists();

    void setUpTrayIcon();
    void onLeftButtonDown() override;
    void onLeftDoubleClick() override;
    void onNoticePressed() override;
    void fillPopupMenu (Tr::BMenu& menu) override;
    void onPopupMenuCommand (int id) override;
    void onAddedChanged (bool isAdded) override;
    void timerCallback() override;
    TrayMenuFacts getMenuFacts() const;

    void togglePreset (int index);
    void disconnectPeer (int index);
    void connectPeer (int index);
    void openWebPage (int index);
    static void toggleAutostart();
    static bool isDocumentationOffered(); // for the open project
    static void toggleDocumentation();

    void incomingConnectionRequested (const Tr::NetMidiIdentity& peer) override;
    void factoryChanged (Tr::NetMIDIFactoryBase& family) override;
    void noteWaitingPeer (const Tr::NetMIDIFactoryBase& family, const Tarv::BString& peer);
    void closeDeviceBoxes (const Tarv::BString& protocolId, const Tarv::BString& peer);

    // BContentPanelNotices.cpp
    void devicePortsReady (const Tr::NetMidiIdentity& peer, Tr::ConnectionKind, Tr::MidiManagerDev&,
                           Tr::MidiManagerDev&) override;
    void deviceDisconnected (const Tr::NetMidiIdentity& peer, Tr::ConnectionKind kind,
                             Tr::DisconnectCode code, const Tarv::BString& reason, Tr::MidiManagerDev&,
                             Tr::MidiManagerDev&) override;
    void connectionClosed (const Tr::NetMidiIdentity& peer, Tr::ConnectionKind kind, bool closedLocally,
                           Tr::DisconnectCode code, const Tarv::BString& reason) override;
    void connectionStateChanged (const Tr::NetMidiIdentity& peer, Tr::ConnectionKind,
                                 Tr::SessionState state) override;
    void deviceAppeared (Tr::NetMIDIFactoryBase& family, Tr::NetMIDIDeviceBase& device) override;
    void deviceVanished (Tr::NetMIDIFactoryBase& family, Tr::NetMIDIDeviceBase& device) override;
    void deviceConnected (Tr::NetMIDIFactoryBase& family, Tr::NetMIDIDeviceBase& device) override;
    void deviceDisconnected (Tr::NetMIDIFactoryBase& family, Tr::NetMIDIDeviceBase& device, bool byPeer,
                             uint32_t reason, const Tarv::BString& message) override;
    void connectionChanged (const char* protocolId, const Tarv::BString& peer, const NotificationSwitch& kind,
                            const Tarv::BString& notice);
    void settingsChanged() override;
    void onDirectoryChanged() override;
    void updateDirectoryNotifications();
    void compareDirectory();
    void announceAvailability (const Tarv::BString& peer, bool isAvailable, bool isTarvBox,
                               const Tarv::BString& protocolId);

    // BContentPanelPasswordPrompt.cpp
    void passwordRequested (const Tr::NetMidiIdentity& server, bool previousWasWrong) override;
    void onPasswordResult (bool confirmed, const DialogBoxW::ReturnInfo& answer) override;
    void notePasswordRequest (const Tr::NetMidiIdentity& server, bool previousWasWrong);
    bool isPasswordAsked (const Tarv::BString& promptId);
    void showPasswordPrompt();

    // Hears all presses in the window, each after the part that was pressed.
    struct RightPresses : juce::MouseListener
    {
        explicit RightPresses (BContentPanel& menuOwner) : panel (menuOwner) {}

        void mouseDown (const juce::MouseEvent& event) override;

        BContentPanel& panel;
    };

    RightPresses rightPresses{ *this };
    Tr::TrayIconAnimation trayAnimation{ trayIcon };
    PointerMenu windowMenu;
    ConnectionNames connectionNames; // of the menu last built
    std::vector<std::shared_ptr<Tr::KsPreset>> menuPresets;
    std::unique_ptr<ActivePresetsPersistence> activePresets;

    std::map<const Tr::NetMIDIFactoryBase*, Tarv::BString> waitingPeers; // that the user was told of

    std::unique_ptr<juce::FileChooser> fileChooser; // while a dialog is open, and until the next one

    std::vector<Tr::NetMidiIdentity> knownPeers; // that the directory had when it was last looked at
    bool isInDirectory = false;                  // It tells this panel of changes.

    struct PasswordRequest
    {
        Tr::NetMidiIdentity server;
        bool previousWasWrong;
    };

    std::vector<PasswordRequest> passwordRequests; // The first one has the prompt.
    uintptr_t openPrompt = 0;                      // Its number; 0: there is none.
    uintptr_t lastPrompt = 0;

    const std::function<void()> startHub;
    std::atomic<bool> errorSeen{ false }; // since the start

    Mutex commandLock;
    std::pair<int, Tarv::BString> pendingCommand GUARDED_BY (commandLock);
    std::vector<std::function<void()>> functions GUARDED_BY (commandLock);
};
