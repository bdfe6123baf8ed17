#pragma once

#include "foundation/BString.h"

#include <atomic>
#include <memory>

namespace Tr
{

class KsProject;

// A part of a project that the user switches on and off. Thread-safe. After the project was closed, switching
// does nothing.
//
// `KsProject::addPreset` creates presets. Not used yet.
class KsPreset
{
public:
    KsPreset (const std::shared_ptr<KsProject>& owner, const Tarv::BString& presetName);

    KsPreset (const KsPreset&) = delete;
    KsPreset& operator= (const KsPreset&) = delete;

    const Tarv::BString name;

    bool isActive() const { return active.load(); }

    // Calls the project's listeners if this changes the preset.
    void setActive (bool isActive);

private:
    friend class KsProject;

    const std::weak_ptr<KsProject> project;
    std::atomic<bool> active{ false }; // changed by the project
};

} // namespace Tr
