#pragma once

#include "foundation/BString.h"

namespace Tr
{

// A protocol by which this program plays with other devices.
struct NetworkProtocol
{
    // Settings and the identifiers of ports contain these ids, so they must never change.
    static constexpr const char *own = "tarvnet", *midi2 = "midi2net", *rtpMidi = "rtpmidi",
                                *mixers = "tcpmidi";

    const char* id;
    const char* name;         // for the user
    bool isPreferable = true; // whether the user can prefer it for peers that speak several protocols
};

// All protocols, in the order in which the windows list them. If a peer is connected over several, the first
// of these carries the MIDI of the peer's virtual port.
inline constexpr NetworkProtocol networkProtocols[] = {
    { NetworkProtocol::own, "Tarv Network MIDI" },
    { NetworkProtocol::midi2, "Network MIDI 2.0" },
    { NetworkProtocol::rtpMidi, "RTP-MIDI" },
    // Can't be preferred, because what a mixer offers here isn't available over its other protocols.
    { NetworkProtocol::mixers, "Allen & Heath TCP-MIDI", false },
};

// Returns null if no protocol has this id.
const NetworkProtocol* findNetworkProtocol (const Tarv::BString& id);

// Returns the name for the user, or an empty text if no protocol has this id.
Tarv::BString protocolDisplayName (const Tarv::BString& id);

} // namespace Tr
