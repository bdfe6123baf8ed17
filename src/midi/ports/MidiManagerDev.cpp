#include "midi/ports/MidiManagerDev.h"

#include "midi/routing/MIDIAlias.h"

#include <algorithm>
#include <utility>

namespace Tr
{

MidiManagerDev::MidiManagerDev (int position, std::unique_ptr<MidiDeviceDescriptor> descriptor) :
    index (position)
{
    auto first = std::make_shared<State>();
    first->descriptor = std::move (descriptor);
    state.set (std::move (first));
}

bool MidiManagerDev::State::leadsTo (const MidiManagerDev& target) const
{
    return std::any_of (routeTargets.begin(), routeTargets.end(),
                        [&] (const RouteTarget& known) { return known.port == &target; });
}

bool MidiManagerDev::isRequested() const
{
    const auto now = getState();
    const auto isInUse = [] (const MIDIAlias* alias) { return alias->countRequesters() > 0; };
    return std::any_of (now->aliases.begin(), now->aliases.end(), isInUse)
           || (! now->present && now->primaryAlias != nullptr && isInUse (now->primaryAlias));
}

Tarv::BString MidiManagerDev::text (const char* pattern) const
{
    return Tarv::BString::format (pattern, isInput() ? "INPUT" : "OUTPUT", displayName().c_str());
}

void MMDevIn::setOptions (bool clock, bool activeSensing)
{
    passClock = clock;
    passActiveSensing = activeSensing;
    if (const auto port = getState()->port)
        preparePort (*port);
}

void MMDevIn::preparePort (MidiDeviceBase& port)
{
    auto& input = static_cast<MidiInputBase&> (port);
    input.passClock = passClock.load();
    input.passActiveSensing = passActiveSensing.load();
}

} // namespace Tr
