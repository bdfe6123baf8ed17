#include "qtmnp/directmidi/OfferedPorts.h"

#include "foundation/Utf8.h"
#include "midi/ports/MidiManager.h"
#include "midi/ports/PortNames.h"
#include "midi/ports/TypeCodes.h"
#include "netmidi/ports/QualifyName.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

namespace
{

constexpr int longestNameOnWire = 200;

// The numbers by which peers distinguish the kinds of ports.
int kindOf (const MidiManagerDev& entry)
{
    switch (entry.typeCode())
    {
        case TypeCode::MIDI:
            return isKnownInterfaceName (entry.displayName()) ? 4 : 1;
        case TypeCode::ZMID:
            return 3;
        case TypeCode::NCTQ:
            return 6;
        case TypeCode::SerP:
            return 7;
        case TypeCode::AHNM:
            return 9;
        case TypeCode::IntM:
            return 10;
        default:
            return 1;
    }
}

OfferedPort describe (MidiManagerDev* input, MidiManagerDev* output)
{
    const auto& main = input != nullptr ? *input : *output;
    const auto name = input != nullptr && output != nullptr
                          ? makeAliasDisplayName (input->getDescriptor().get(), output->getDescriptor().get())
                          : main.displayName();
    const int directions =
        (input != nullptr ? QTMNP_SubPort_In : 0) | (output != nullptr ? QTMNP_SubPort_Out : 0);
    return { { QTMNP_SubPort_DirectMIDI,
               kindOf (main),
               static_cast<uint16_t> (directions),
               Tarv::cutUtf8 (Tarv::cleanUtf8 (name), longestNameOnWire), // as the peer will send it back
               {} },
             input,
             output };
}

} // namespace

OfferedPorts listOfferedPorts (MidiManager& manager, const std::set<int32_t>& excludedFamilies)
{
    manager.refreshIfNeeded();
    const auto isOffered = [&] (const MidiManagerDev* entry)
    { return entry != nullptr && entry->isPresent() && ! excludedFamilies.contains (entry->typeCode()); };

    OfferedPorts ports;
    std::set<const MidiManagerDev*> taken;
    for (int i = 0, count = manager.countDevices (true); i < count; ++i)
    {
        auto* input = manager.getDevice (i, true);
        if (! isOffered (input))
            continue;
        auto* partner = manager.getDevice (manager.findPartnerPort (i, true), false);
        if (! isOffered (partner) || ! taken.insert (partner).second)
            partner = nullptr;
        ports.push_back (describe (input, partner));
    }
    for (int i = 0, count = manager.countDevices (false); i < count; ++i)
        if (auto* output = manager.getDevice (i, false); isOffered (output) && ! taken.contains (output))
            ports.push_back (describe (nullptr, output));
    return ports;
}

void hideFromPeer (OfferedPorts& ports, const std::set<const MidiManagerDev*>& ownEntries,
                   const BString& peerName)
{
    const auto prefix = hostPrefix (peerName);
    std::erase_if (ports,
                   [&] (const OfferedPort& port)
                   {
                       return ownEntries.contains (port.input) || ownEntries.contains (port.output)
                              || port.info.name.startsWith (prefix.c_str());
                   });
    std::stable_sort (ports.begin(), ports.end(),
                      [] (const OfferedPort& a, const OfferedPort& b)
                      { return a.info.comesBefore (b.info); });
}

const OfferedPort* findOfferedPort (const OfferedPorts& ports, const BString& name)
{
    const auto found =
        std::find_if (ports.begin(), ports.end(),
                      [&] (const OfferedPort& port) { return port.info.name.equals (name, true); });
    return found == ports.end() ? nullptr : &*found;
}

} // namespace Tr
