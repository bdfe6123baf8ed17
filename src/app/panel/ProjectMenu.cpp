#include "app/panel/ProjectMenu.h"

#include "app/ActivePresetsPersistence.h"
#include "app/panel/TrayMenu.h"
#include "engine/KsMaster.h"
#include "foundation/ApplicationSettings.h"

#include <algorithm>

using Tarv::ApplicationSettings;
using Tarv::BString;
using Tr::KsMaster;

// The key of the list of projects whose documentation isn't offered.
static constexpr const char* noDocumentationKey = "NoDocumentation";

static std::vector<BString> readSilentProjects()
{
    Tarv::BStringList list;
    ApplicationSettings::getInstance()->getSection ("Current")->getStringList (noDocumentationKey, list);
    return { list.list.begin(), list.list.end() };
}

// Whether the documentation of the open project is offered.
static bool isDocumentationOffered()
{
    const auto project = KsMaster::getProjectFile();
    const auto silent = readSilentProjects();
    return project.isEmpty()
           || std::none_of (silent.begin(), silent.end(),
                            [&] (const BString& file) { return file.equals (project, true); });
}

void ProjectMenu::refresh()
{
    presets.clear();
    if (const auto project = KsMaster::getInstance()->getProject();
        project != nullptr && KsMaster::isProjectRunning())
        for (const auto& preset : project->presets())
            if (isMenuPreset (preset->name))
                presets.push_back (preset);
}

void ProjectMenu::describe (TrayMenuFacts& facts) const
{
    for (const auto& preset : presets)
        facts.presets.emplace_back (preset->name, preset->isActive());
    if (KsMaster::isProjectRunning())
        facts.isDocumentationOn = isDocumentationOffered();
}

void ProjectMenu::togglePreset (int index)
{
    if (index >= static_cast<int> (presets.size()))
        return;
    const auto preset = presets[static_cast<size_t> (index)];
    const bool isActive = ! preset->isActive();
    if (const auto file = KsMaster::getProjectFile(); ! file.isEmpty())
        ApplicationSettings::getInstance()
            ->getSection (ActivePresetsPersistence::sectionOf (file))
            ->setBool (preset->name, isActive);
    preset->setActive (isActive);
}

void ProjectMenu::toggleDocumentation()
{
    const auto project = KsMaster::getProjectFile();
    if (project.isEmpty())
        return;
    Tarv::BStringList list;
    for (const auto& file : readSilentProjects())
        if (! file.equals (project, true))
            list.list.add (file);
    if (isDocumentationOffered())
        list.list.add (project);
    ApplicationSettings::getInstance()->getSection ("Current")->setStringList (noDocumentationKey, list);
}
