#include "midi/routing/MIDIRouteSetsAuto.h"

#include "foundation/ApplicationSettings.h"
#include "foundation/BTimer.h"
#include "foundation/Clock.h"
#include "midi/master/KsMasterBase.h"
#include "midi/routing/MIDIRouter.h"

#include <mutex>
#include <utility>

namespace Tr
{

using Tarv::ApplicationSettings;
using Tarv::BString;

namespace
{

constexpr const char* inProject = "CurrentInProject";
constexpr const char* outsideProject = "CurrentOutsideProject";
constexpr const char* projectOfSet = "CurrentInProjectFile"; // the project that the first set belongs to

constexpr int64_t untilTheEvent = 100000; // An event ends the pause; this only is for when none comes.

} // namespace

// Saves 50 ms after the last change. The name of the set is asked for when a pause ends, not when the
// save comes: by then the next project may be loading.
class MIDIRouteSetsAuto::MasterListener : public Tarv::BTimer::Listener,
                                          public MIDIRouter::Listener,
                                          public KsMasterListener
{
public:
    explicit MasterListener (const BString& settingsSection) :
        section (settingsSection),
        saveTimer (this, 50, false, {})
    {
        pauseFor (untilTheEvent);
        KsMasterBase::addMasterListener (this);
        MIDIRouter::instance()->addListener (this);
    }

    ~MasterListener() override { leave(); }

    void routesChanged() override
    {
        {
            const std::lock_guard hold (lock);
            if (pausedUntil != 0 && Tarv::longMillisecondsSinceStart() < pausedUntil)
                return;
            isChanged = true;
        }
        saveTimer.start();
    }

    void onTimer (Tarv::BTimer*) override { save(); }

    void beforeStartup() override
    {
        save();
        if (! KsMasterBase::hasProject())
            returnToOutside();
    }

    // The open project of the last run is loaded next. Until then its set is not to be written.
    void startupDone() override
    {
        if (! KsMasterBase::hasProject())
            endPause();
    }

    void projectLoading (const BString&) override
    {
        pauseFor (untilTheEvent);
        save(); // what changed before
    }

    void projectLoaded (const BString& fileName) override
    {
        const auto* settings = ApplicationSettings::getInstance()->getSection (section);
        const auto owner = settings->getString (projectOfSet);
        if (holds (inProject) && (owner.isEmpty() || owner == fileName))
            restoreRouteSet (section, inProject);
        endPause();
    }

    void projectUpdated() override { pauseFor (1000); }

    void projectClosed() override
    {
        save();
        if (KsMasterBase::hasProject() || KsMasterBase::isShuttingDown())
            return;
        pauseFor (untilTheEvent);
        returnToOutside();
        endPause();
    }

    // Other settings were imported: their routes replace the present ones. While a project is open they
    // wait for its end.
    void settingsParsed() override
    {
        if (KsMasterBase::phase() != KsMasterBase::running || KsMasterBase::hasProject())
            return;
        forgetChange();
        if (holds (outsideProject))
            restoreRouteSet (section, outsideProject);
        else
            routesChanged(); // The present ones stay, and must not be missing at the next start.
    }

    // The file was filled from the settings already.
    void onSaveSettings (Tarv::BIniFile& file) override { save (&file); }

    void masterShutdown() override { leave(); }

private:
    bool holds (const char* key) const
    {
        using Value = ApplicationSettings::Value;
        return ApplicationSettings::getInstance()->getSection (section)->getValue (key).type != Value::none;
    }

    void pauseFor (int64_t milliseconds)
    {
        const std::lock_guard hold (lock);
        pausedUntil = Tarv::longMillisecondsSinceStart() + milliseconds;
    }

    void endPause()
    {
        const std::lock_guard hold (lock);
        pausedUntil = 0;
        setName = currentSetName();
        projectFile = KsMasterBase::getProjectFile();
    }

    void returnToOutside()
    {
        restoreRouteSet (section, outsideProject);
        auto* settings = ApplicationSettings::getInstance()->getSection (section);
        settings->remove (inProject);
        settings->remove (projectOfSet);
    }

    // The lock is held until all is written, so that no project begins to load in between.
    void save (Tarv::BIniFile* file = nullptr)
    {
        saveTimer.stop();
        const std::lock_guard hold (lock);
        const auto* router = MIDIRouter::getExisting();
        auto* settings = ApplicationSettings::getExisting();
        if (! std::exchange (isChanged, false) || router == nullptr || settings == nullptr)
            return;

        const auto write = [&] (const BString& key, const BString& text)
        {
            settings->getSection (section)->setString (key, text);
            if (file != nullptr)
                file->setString (section, key, text);
        };
        Tarv::BVar routes;
        router->toJSON (routes);
        write (setName, routes.toJSON (7));
        if (setName == inProject)
            write (projectOfSet, projectFile);
    }

    void forgetChange()
    {
        saveTimer.stop();
        const std::lock_guard hold (lock);
        isChanged = false;
    }

    void leave()
    {
        KsMasterBase::removeMasterListener (this);
        if (auto* router = MIDIRouter::getExisting())
            router->removeListener (this);
        forgetChange();
        saveTimer.stopAndWait();
    }

    const BString section;

    std::mutex lock; // Guards what follows, up to the timer.
    int64_t pausedUntil = 0;
    bool isChanged = false;
    BString setName = currentSetName();
    BString projectFile;

    Tarv::BTimer saveTimer;
};

MIDIRouteSetsAuto::MIDIRouteSetsAuto (const BString& settingsSection) : section (settingsSection) {}

MIDIRouteSetsAuto::~MIDIRouteSetsAuto() = default;

void MIDIRouteSetsAuto::start()
{
    if (listener == nullptr)
        listener = std::make_unique<MasterListener> (section);
}

BString MIDIRouteSetsAuto::currentSetName()
{
    return KsMasterBase::hasProject() ? inProject : outsideProject;
}

bool MIDIRouteSetsAuto::restoreRouteSet (const BString& section, const BString& setName)
{
    if (setName.isEmpty())
        return false;
    const auto set = ApplicationSettings::getInstance()->getString (section, setName);
    return MIDIRouter::instance()->replaceByJSON (set);
}

} // namespace Tr
