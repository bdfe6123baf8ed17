#pragma once

#include "engine/KsProject.h"
#include "foundation/AppEvents.h"
#include "foundation/ApplicationSettings.h"
#include "foundation/AutoDelete.h"
#include "foundation/BString.h"
#include "foundation/BStringList.h"
#include "foundation/BTimer.h"
#include "midi/master/KsMasterBase.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

namespace Tarv
{
class BIniFile;
}

namespace Tr
{

// Starts and stops the program, reads and writes its settings file, hands command lines to whoever knows
// their words, and loads projects. Its listeners (KsMasterListener) hear of each step.
//
// All of it runs on the message thread, which is the main thread of a program without windows. Any thread may
// call what KsMasterBase offers, scheduleSettingsSave and getProject.
class KsMaster : public KsMasterBase,
                 public Tarv::AutoDelete,
                 private Tarv::ApplicationSettings::Listener,
                 private Tarv::BTimer::Listener,
                 private KsProject::Listener
{
public:
    static KsMaster* getInstance();
    static KsMaster* getExisting();

    static bool exists() { return getExisting() != nullptr; }

    KsMaster();
    ~KsMaster() override;

    // --- What the program provides before the start ---------------------------------------------------

    // Runs a function on the message thread, soon. Without it, settings are saved on the thread of a timer.
    std::function<void (std::function<void()>)> runOnMessageThread;

    // Asks the user a question and returns at once. Without it nothing is asked.
    std::function<void (const Tarv::BString& question, std::function<void (bool)> answer)> askUser;

    // --- Start, in this order. Each step first runs those before it that have not run yet. -------------

    Tarv::BStringList commandLine; // what is left of it
    void parseOptions (Tarv::BStringList& words);

    bool quitRequested() const { return isQuitRequested; }

    static bool isQuitOption (const Tarv::BString& word);

    void init(); // reads the settings file
    void executeCommandLine (bool logUnhandled);
    void loadSettings(); // hands the settings to the listeners
    void startUp (bool startMidi);

    // Runs the commands and takes them out of the list.
    void executeCommand (Tarv::BStringList& words);

    // --- Settings -------------------------------------------------------------------------------------

    // False when the file could not be written.
    bool saveSettings();

    // Several requests lead to one save, after the last delay and at most 5 seconds after the first request.
    void scheduleSettingsSave (int milliseconds);

    void exportSettings (Tarv::BIniFile& file);

    // Replaces all settings but those that belong to this computer.
    void importSettings (const Tarv::BIniFile& file);

    // --- Projects -------------------------------------------------------------------------------------

    void setProjectFile (const Tarv::BString& name);

    static bool isProjectRunning() { return phase() == projectRunning; }

    // Puts the project's routes and serial ports into effect. An empty name means the current file. False
    // when that fails; there is no current file then.
    bool loadProject (const Tarv::BString& name, bool wasOpenBefore);

    bool reloadProject() { return loadProject ({}, false); }

    bool restartProject();
    void closeProject();

    // The same object for all projects; null after the shutdown.
    std::shared_ptr<KsProject> getProject() const;

    bool signedProjectsOnly = true;         // once the settings hold the public key to check them with
    Tarv::BStringList undocumentedProjects; // files for which no documentation is offered

    // --- Start of the program with the desktop --------------------------------------------------------

    static bool isAutostartEnabled();
    static void installAutostart();
    static void uninstallAutostart();

    // --- End ------------------------------------------------------------------------------------------

    using KsMasterBase::setShuttingDown;
    void shutdown();

private:
    struct CommandLineReceiver : Tarv::AppEvents::Listener
    {
        explicit CommandLineReceiver (KsMaster& master) : owner (master) {}

        void commandLine (Tarv::AppEvents*, Tarv::BStringList& words) override;

        KsMaster& owner;
    };

    enum class SettingsFile
    {
        unread,
        read,
        closed // was written for the last time
    };

    void chooseSettingsFile (const Tarv::BString& path);
    void chooseVirtualPorts (const Tarv::BString& number);
    void adjustVirtualPorts();
    void askForAutostart();

    Tarv::BString settingsPath() const;
    void readOwnSettings (const Tarv::BIniFile& file);
    void tellListeners (Tarv::BIniFile& settings);
    void collectSettings (Tarv::BIniFile& file);
    void replaceStore (const Tarv::BIniFile& file);
    void saveAfterChange();

    void settingsChanged() override { saveAfterChange(); }

    void onTimer (Tarv::BTimer* timer) override;

    bool isAccepted (const Tarv::BIniFile& projectFile, Tarv::BString& error) const;
    void applyProject (const Tarv::BIniFile& projectFile);
    void closing (KsProject&) override;
    void closed (KsProject&) override;

    bool isQuitRequested = false;
    Tarv::BString chosenSettingsPath;
    std::optional<int> virtualPortCount;

    std::atomic<SettingsFile> settingsFile{ SettingsFile::unread };
    std::atomic<bool> listenersHaveSettings{ false };

    const std::shared_ptr<KsProject> project = std::make_shared<KsProject>();

    std::mutex saveLock;           // Guards the next, and the starts of the timer.
    std::optional<int64_t> saveBy; // set while there are changes to save
    Tarv::BTimer saveTimer{ this, 1000, false, "Save settings" };
    CommandLineReceiver commandLineReceiver{ *this };
};

using KsMasterJuce = KsMaster;

} // namespace Tr
