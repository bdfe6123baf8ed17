#pragma once

#include "foundation/BString.h"
#include "netmidi/PeerPort.h"

#include <functional>
#include <vector>

namespace Tr
{

// What becomes of a peer's virtual port.

struct PeerPortSettings
{
    bool keepsPending = true;       // of peers that are expected back
    bool keepsDisconnected = false; // of all others too
};

// One of the connections that share the port.
struct PeerPortLink
{
    int rank = 0; // among the protocols: the lowest one plays
    PeerPort::Link link = PeerPort::Link::over;
    bool hasPorts = false; // Its own ports are there.
};

struct PeerPortDecision
{
    int playing = -1;   // the index of the connection that plays, or -1
    bool stays = false; // A port that is there stays. It is only made for one that plays.

    bool operator== (const PeerPortDecision&) const = default;
};

PeerPortDecision decidePeerPort (const std::vector<PeerPortLink>&, const PeerPortSettings&);

// Returns the place in `networkProtocols`. Unknown protocols come last.
int rankOfProtocol (const Tarv::BString& protocolId);

// The name, with a number when another peer has it. It gets longer only up to what all protocols allow.
Tarv::BString makePeerPortName (const Tarv::BString& name,
                                const std::function<bool (const Tarv::BString&)>& isTaken);

constexpr int longestPeerPortName = 25;

} // namespace Tr
