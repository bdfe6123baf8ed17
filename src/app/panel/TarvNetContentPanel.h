#pragma once

#include "app/panel/BContentPanel.h"
#include "app/panel/MidiAlert.h"
#include "app/update/OnlineUpdate.h"
#include "gui/toolkit/panels/BImageTileBar.h"
#include "gui/toolkit/panels/TarvVerticalScrollbox.h"
#include "gui/toolkit/pictures/BImageButton.h"
#include "gui/toolkit/pictures/BImageComponent.h"
#include "gui/toolkit/stack/RootWindowController.h"
#include "gui/toolkit/widgets/TarvLabel.h"
#include "gui/toolkit/widgets/Tips.h"
#include "transports/rtpmidi/RtpMidiDevice.h"

#include <optional>

class KSPlayerPanel;
class LogWindowContent;
class NetMIDIHostList;

// The content of this program's main window: a header, tiles that open the pages, the devices in the network,
// and the log. An open page covers all of it.
class TarvNetContentPanel : public BContentPanel,
                            public BImageTileBar::Listener,
                            private RootWindowController::Listener,
                            private OnlineUpdate::Listener,
                            private Tr::RtpMidiDevice::Listener,
                            private juce::ComponentListener
{
public:
    explicit TarvNetContentPanel (std::function<void()> startHub);
    ~TarvNetContentPanel() override;

    void buildUI() override;
    bool startUp() override;
    void postStart() override;
    void applicationResumed() override;
    void prepareShutdown() override;

    bool isResizable() override { return true; }

    // Closes the top page.
    bool backButtonPressed() override;
    void lookAndFeelChanged() override;

    // Whether to ask the user if the names of TarvBox ports keep their old ending. Settings of version 1.4.7
    // and older can contain such names.
    static bool asksForLegacySuffix (const Tarv::BString& lastVersion, bool isSuffixSeen, bool isLegacyMode);
    static void removeLegacyPorts(); // removes the virtual ports with such names

    // What to do while automatic update checks are off. If the user was never told about them, they are
    // switched on. Otherwise the user is asked 90 days after the last reminder, or after the program itself
    // was updated.
    enum class UpdateReminder
    {
        none,
        switchOn,
        ask
    };

    static UpdateReminder chooseUpdateReminder (std::time_t last, std::time_t now, bool isOtherVersion);

protected:
    void migrateSettings() override;
    void openPage (int id, const Tarv::BString& argument) override;
    void fillTrayMenu (Tr::BMenu& menu, bool isForTray) override;

    bool hasLogText() const override;
    bool shouldNotifyAvailability (const Tarv::BString& peer, bool isAvailable, bool isTarvBox,
                                   const Tarv::BString& protocolId) const override;
    void layoutContent() override;

private:
    void askForLegacySuffix();
    void addHeader();
    void addTiles();
    void showPage (std::unique_ptr<juce::Component> page, int id);

    // TarvNetContentPanelParts.cpp
    void addDeviceList();
    void addLogView();
    void showLog (bool shown);
    int getLogHeight() const;
    KSPlayerPanel* findPlayerPage();
    void filesDropped (const juce::StringArray& paths, int x, int y) override;
    void settingsParsed() override;
    void subWindowTopBarCreated (RootWindowController*, SubWindowContent* page, TopBarPanel* topBar) override;
    void componentMovedOrResized (juce::Component& component, bool wasMoved, bool wasResized) override;

    // TarvNetContentPanelUpdates.cpp
    void setUpUpdateChecks();
    void checkForUpdates();
    void remindOfUpdateChecks();
    void updateInfoReceived (bool changed, bool newVersion) override;
    void updateCheckFailed (const Tarv::BString& errorText) override;
    void updateCheckFinished() override;
    void newVersionAvailable (const Tarv::BString& name, const Tarv::BString& version,
                              const Tarv::BString& message) override;
    void autoCheckChanged() override;

    void onAlertAction (const Tarv::BString& id, const Tarv::BString& action) override;

    void sessionReport (Tr::RtpMidiDevice& device, const Tarv::BString& text) override;

    void tileClicked (BImageTileBar*, int tileId) override { doCommand (tileId); }

    void rootWindowMessage (RootWindowController*, int number, const Tarv::BString& text) override
    {
        doCommand (number, text);
    }

    // Children of the panel.
    Tarv::BImageComponent* logo = nullptr;
    BImageButton* settingsButton = nullptr;
    TarvLabel* titleLabel = nullptr;
    BImageTileBar* tileBar = nullptr;
    TarvVerticalScrollbox* deviceListScroller = nullptr;
    NetMIDIHostList* deviceList = nullptr;
    LogWindowContent* logView = nullptr;

    std::optional<MidiAlert> midiAlert;

    // The state of a check for updates that the user has started. `told`: the user knows the result.
    enum class UserCheck
    {
        none,
        running,
        told
    };

    UserCheck userCheck = UserCheck::none;

    RootWindowController rootWindowController{ *this };

    Tips tips{ *this };
};
