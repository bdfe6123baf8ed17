#pragma once

#include "foundation/BString.h"
#include "netmidi/peers/PeerKey.h"

#include <functional>
#include <vector>

// A device that speaks several protocols has a row for each. These rules decide which of the rows the user
// sees.

struct ProtocolRow
{
    Tarv::BString protocol;
    Tr::PeerKey peer;
    bool isIdle = false;
    bool isAway = false; // whether the peer is absent, and is to be connected as soon as it is present
};

// Returns the protocol that the user prefers for this peer, or "all".
using ProtocolPreference = std::function<Tarv::BString (const Tr::PeerKey& peer)>;

// Returns for each row whether it is hidden because another row stands for the device.
std::vector<bool> findCoveredRows (const std::vector<ProtocolRow>& rows,
                                   const ProtocolPreference& preference);

// Returns the protocols in which the peer has a row. The protocol of mixers is included, although the user
// can't prefer it.
std::vector<Tarv::BString> protocolsOf (const std::vector<ProtocolRow>& rows, const Tr::PeerKey& peer);

// --- What the user chose: a protocol or "all" ---------------------------------------------------------

// Returns the choice for this peer, or "default" if the general choice applies. An empty key means the
// general choice.
Tarv::BString getProtocolChoice (const Tr::PeerKey& peer);
void chooseProtocol (const Tr::PeerKey& peer, const Tarv::BString& choice);

// Returns the choice that applies to this peer: its own one or the general one.
Tarv::BString getPreferredProtocol (const Tr::PeerKey& peer);
