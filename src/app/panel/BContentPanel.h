#pragma once

#include "engine/KsPreset.h"
#include "foundation/Alerts.h"
#include "foundation/ErrorMessageCallback.h"
#include "gui/toolkit/window/BContentBase.h"
#include "midi/master/KsMasterListener.h"
#include "netmidi/NetMIDIFactoryBase.h"
#include "qtmnp/hub/NetMidiConnectionListener.h"

#include <atomic>
#include <functional>
#include <mutex>
#include <utility>
#include <vector>

// What fills the main window of a hub, whatever it shows: starts the program's parts and ends them, and turns
// the numbers of menus, buttons and pages into deeds.
//
// All of it lives on the message thread. What other threads report is handed over with runOnMessageThread().
class BContentPanel : public BContentBase,
                      public juce::FileDragAndDropTarget,
                      protected Tarv::ErrorMessageCallback,
                      protected Tr::KsMasterListener,
                      protected Tr::NetMidiConnectionListener,
                      protected Tr::NetMIDIFactoryBase::Listener,
                      protected Tarv::Alerts::Listener
{
public:
    BContentPanel();
    ~BContentPanel() override;

    // --- Start and end (BContentPanelStartup.cpp) -------------------------------------------------------

    void buildUI() override;
    bool startUp (const Tarv::BStringList& words) override;
    void postStart() override;
    void prepareShutdown() override;

    // --- Commands (BContentPanelCommands.cpp) -----------------------------------------------------------

    // Of a later start. None at all bring the window to the front.
    void handleCommandLine (Tarv::BStringList& words) override;

    // Carries out the command or opens the page of this number. Any thread; on others than the message thread
    // it happens soon, and of several the last one counts.
    void doCommand (int id, const Tarv::BString& argument = {});

    // Soon, in the order in which they come. Any thread.
    void runOnMessageThread (std::function<void()> function);

protected:
    // Once, before the master starts.
    virtual void migrateSettings() {}

    virtual void openPage (int id, const Tarv::BString& argument);

    void handleAsyncUpdate() override;

    // Those of the own protocol and of all device families.
    template <typename Function>
    static void forEachFamily (Function&& function);

    bool startedUp = false;
    bool closing = false;
    Tarv::BString lastRunVersion; // of the program that wrote the settings

private:
    bool isInterestedInFileDrag (const juce::StringArray&) override { return true; }

    void filesDropped (const juce::StringArray&, int, int) override {}

    void onMessage (int level, const Tarv::BString& text) override;

    void settingsLoading (Tarv::ApplicationSettings& settings) override;
    void settingsParsed() override;
    void restorePlace();
    void openCurrentProject();

    bool rememberedProject = false;       // There was one when the settings were written.
    std::atomic<bool> errorSeen{ false }; // since the start

    std::mutex commandLock; // Guards the next two.
    std::pair<int, Tarv::BString> pendingCommand;
    std::vector<std::function<void()>> functions;
};
