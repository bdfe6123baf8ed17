#pragma once

#include "foundation/BString.h"
#include "qtmnp/wire/NetMidiIdentity.h"

#include <optional>
#include <vector>

namespace Tr
{

class NetMidiDirectory;

// These find the peer that the user means.

// Returns the peer that the user wants to connect to. `name` is its complete name or its address. An address
// stands for the peer that is there now; the result is an empty key if there is none. If no peer has the
// name, the result is a peer that is expected by this name from now on.
PeerKey findServerToConnect (const NetMidiDirectory&, const Tarv::BString& name);

// Returns the one of `known` that the user wants to disconnect. For `name` see Peers::findByText. An identity
// without a peer is only found by its complete name.
std::optional<NetMidiIdentity> findToDisconnect (const std::vector<NetMidiIdentity>& known,
                                                 const Tarv::BString& name);

} // namespace Tr
