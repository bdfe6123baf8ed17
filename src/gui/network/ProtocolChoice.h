#pragma once

#include "foundation/BString.h"
#include "netmidi/PeerKey.h"

#include <functional>
#include <vector>

// A device may speak several protocols and have a row in each. These rules say which of them the user sees.

struct ProtocolRow
{
    Tarv::BString protocol;
    Tr::PeerKey peer;
    bool isIdle = false;
    bool isAway = false; // He is waited for.
};

// The protocol that the user prefers for this peer, or "all".
using ProtocolPreference = std::function<Tarv::BString (const Tr::PeerKey& peer)>;

// For each row whether another one stands for it.
std::vector<bool> findCoveredRows (const std::vector<ProtocolRow>& rows,
                                   const ProtocolPreference& preference);

// Those in which the peer has a row, mixers included.
std::vector<Tarv::BString> protocolsOf (const std::vector<ProtocolRow>& rows, const Tr::PeerKey& peer);

// --- What the user chose: a protocol or "all" ---------------------------------------------------------

// For this peer; "default" when he goes by what counts for all. That is the choice for nobody.
Tarv::BString getProtocolChoice (const Tr::PeerKey& peer);
void chooseProtocol (const Tr::PeerKey& peer, const Tarv::BString& choice);

// What counts for him.
Tarv::BString getPreferredProtocol (const Tr::PeerKey& peer);
