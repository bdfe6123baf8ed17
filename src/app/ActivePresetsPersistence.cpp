#include "app/ActivePresetsPersistence.h"

#include "engine/KsMaster.h"
#include "foundation/ApplicationSettings.h"

#include <optional>

using Tarv::ApplicationSettings;
using Tarv::BString;
using Tr::KsMaster;

ActivePresetsPersistence::ActivePresetsPersistence()
{
    KsMaster::addMasterListener (this);
    KsMaster::getInstance()->getProject()->addListener (this);
}

ActivePresetsPersistence::~ActivePresetsPersistence()
{
    KsMaster::removeMasterListener (this);
    if (const auto* master = KsMaster::getExisting())
        if (const auto project = master->getProject())
            project->removeListener (this);
}

BString ActivePresetsPersistence::sectionOf (const BString& projectFile)
{
    return "PresetState." + projectFile;
}

void ActivePresetsPersistence::projectLoaded (const BString&)
{
    startTimer (200);
}

void ActivePresetsPersistence::projectClosing()
{
    pause();
}

void ActivePresetsPersistence::masterShutdown()
{
    pause();
}

void ActivePresetsPersistence::pause()
{
    stopTimer();
    savingSuspended = true;
}

void ActivePresetsPersistence::timerCallback()
{
    stopTimer();
    restore();
    savingSuspended = false;
}

// Returns the stored state of the preset. Empty if there is none.
static std::optional<bool> findState (const ApplicationSettings::Section& states, const BString& preset)
{
    bool isActive = false;
    if (! Tarv::BIniSection::readBool (states.getString (preset).c_str(), isActive))
        return {};
    return isActive;
}

void ActivePresetsPersistence::restore()
{
    const auto file = KsMaster::getProjectFile();
    const auto project = KsMaster::getInstance()->getProject();
    auto* states = ApplicationSettings::getInstance()->findSection (sectionOf (file));
    if (file.isEmpty() || project == nullptr || states == nullptr)
        return;

    for (const auto& preset : project->presets())
        if (const auto isActive = findState (*states, preset->name))
            preset->setActive (*isActive);
}

void ActivePresetsPersistence::presetSwitched (Tr::KsProject&, Tr::KsPreset& preset)
{
    const auto file = KsMaster::getProjectFile();
    auto* settings = ApplicationSettings::getExisting();
    if (savingSuspended || file.isEmpty() || settings == nullptr)
        return;
    auto* states = settings->findSection (sectionOf (file));
    const auto stored = states != nullptr ? findState (*states, preset.name) : std::nullopt;
    if (stored && *stored != preset.isActive())
        states->setBool (preset.name, preset.isActive());
}
