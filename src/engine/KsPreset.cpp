#include "engine/KsPreset.h"

#include "engine/KsProject.h"

namespace Tr
{

KsPreset::KsPreset (const std::shared_ptr<KsProject>& owner, const Tarv::BString& presetName) :
    name (presetName),
    project (owner)
{
}

void KsPreset::setActive (bool isActive)
{
    if (const auto owner = project.lock())
        owner->switchPreset (*this, isActive);
}

} // namespace Tr
