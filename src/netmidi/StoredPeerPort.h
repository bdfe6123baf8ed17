#pragma once

#include "foundation/BString.h"
#include "foundation/BVar.h"
#include "netmidi/PeerPort.h"

#include <cstddef>
#include <cstdint>
#include <vector>

namespace Tr
{

// The virtual port of a peer as the settings keep it, so that the next run begins with it.
struct StoredPeerPort
{
    Tarv::BString peer; // the text of his key
    Tarv::BString part; // see PeerPort::State
    Tarv::BString name; // empty: he had a port, but nobody has written its name down
    Tarv::BString example;
    uint8_t sides = PeerPort::both;
    bool isGuest = false; // He calls this computer, and it doesn't call him.

    bool operator== (const StoredPeerPort&) const = default;
};

// In the order in which they played last, the newest at the end.
using StoredPeerPorts = std::vector<StoredPeerPort>;

// Who lets everybody in would begin with hundreds of dead ports. Whom the user has called himself has his
// always.
constexpr size_t mostStoredGuests = 20;

Tarv::BVar writePeerPorts (const StoredPeerPorts&);
StoredPeerPorts readPeerPorts (const Tarv::BVar&);

// How a peer called "Peer" would be called now. Once the user has changed the prefix or suffix of such names,
// that is another text than a port's example.
Tarv::BString makeExampleName();

} // namespace Tr
