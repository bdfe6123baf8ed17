#include "engine/KsProject.h"

#include "foundation/ErrorMessageCallback.h"
#include "platform/lock.h"

#include <algorithm>
#include <utility>

namespace Tr
{

void KsProject::open()
{
    const Lock hold (lock);
    isOpen = true;
}

std::shared_ptr<KsPreset> KsProject::addPreset (const Tarv::BString& name)
{
    auto preset = std::make_shared<KsPreset> (shared_from_this(), name);
    const Lock hold (lock);
    list.push_back (preset);
    return preset;
}

KsProject::Presets KsProject::presets() const
{
    const Lock hold (lock);
    return list;
}

int KsProject::findPresetByName (const Tarv::BString& name) const
{
    const Lock hold (lock);
    const auto found =
        std::find_if (list.begin(), list.end(), [&] (const auto& preset) { return preset->name == name; });
    return found == list.end() ? -1 : static_cast<int> (found - list.begin());
}

void KsProject::switchPreset (KsPreset& preset, bool isActive)
{
    {
        const Lock hold (lock);
        const auto isMine = [&] (const auto& own) { return own.get() == &preset; };
        if (std::none_of (list.begin(), list.end(), isMine) || preset.active.exchange (isActive) == isActive)
            return;
    }
    Tarv::logInfo ("Preset '%s' is now %s.", preset.name.c_str(), isActive ? "active" : "inactive");
    listeners.callOldestFirst ([&] (Listener& listener) { listener.presetSwitched (*this, preset); });
}

void KsProject::close (bool notify)
{
    {
        const Lock hold (lock);
        if (! std::exchange (isOpen, false) && list.empty())
            return;
    }
    if (notify)
        listeners.callOldestFirst ([this] (Listener& listener) { listener.closing (*this); });
    for (const auto& preset : presets())
        preset->setActive (false);
    {
        const Lock hold (lock);
        list.clear();
    }
    Tarv::logInfo ("Project closed.");
    if (notify)
        listeners.callOldestFirst ([this] (Listener& listener) { listener.closed (*this); });
}

} // namespace Tr
