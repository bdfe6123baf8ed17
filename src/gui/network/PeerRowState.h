#pragma once

#include "gui/network/ConnectionLook.h"
#include "qtmnp/hub/ConnectionListing.h"

#include <vector>

// The tables behind the rows of the own protocol.

struct PeerFacts
{
    Tr::NetMidiConnectionInfo info;
    bool canConnect = false;
    bool isAddedByAddress = false;
    Tarv::BString lastEnd; // Why the last connection ended, when the user should know.
};

ConnectionLook lookOf (const PeerFacts& peer);

// "Studio (Zoë's Mac)" for a peer who has taken another name since he is known here.
Tarv::BString withNewName (const Tarv::BString& knownName, const Tr::PeerKey&);

// The name as the title of a row.
Tarv::BString makePeerTitle (const Tr::NetMidiIdentity& identity, bool isAddedByAddress);

// Each peer once: of several records the one that is furthest on its way, the first when they are equal.
std::vector<Tr::NetMidiConnectionInfo> onePerPeer (const std::vector<Tr::NetMidiConnectionInfo>& records);

// Why a connection ended, as the row says it.
Tarv::BString describeEnd (Tr::DisconnectCode code, const Tarv::BString& reason);

// The same for an attempt that never came so far. Empty when it ended here.
Tarv::BString describeFailure (Tr::ConnectionKind kind, bool closedLocally, Tr::DisconnectCode code,
                               const Tarv::BString& reason);
