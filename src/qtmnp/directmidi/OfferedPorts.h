#pragma once

#include "foundation/BString.h"
#include "qtmnp/wire/QTMNP_SubPort_Info.h"

#include <cstdint>
#include <set>
#include <vector>

namespace Tr
{

class MidiManager;
class MidiManagerDev;

// A port of this computer as peers see it. At least one entry is there; both when they are one device.
struct OfferedPort
{
    QTMNP_SubPort_Info info;
    MidiManagerDev* input = nullptr;
    MidiManagerDev* output = nullptr;
};

using OfferedPorts = std::vector<OfferedPort>;

// All ports that are there, but for these families.
OfferedPorts listOfferedPorts (MidiManager&, const std::set<int32_t>& excludedFamilies);

// Takes away what a peer must not get back: entries that stand for his own ports, and names that begin with
// his. What is left is sorted as users see it.
void hideFromPeer (OfferedPorts&, const std::set<const MidiManagerDev*>& ownEntries,
                   const Tarv::BString& peerName);

// The port that a peer means, ignoring case; null when he doesn't see it.
const OfferedPort* findOfferedPort (const OfferedPorts&, const Tarv::BString& name);

} // namespace Tr
