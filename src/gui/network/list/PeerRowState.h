#pragma once

#include "gui/network/list/ConnectionLook.h"
#include "qtmnp/hub/ConnectionListing.h"

#include <vector>

// The state of a peer that speaks the program's own protocol. lookOf() decides by these facts what the row of
// the peer shows.

struct PeerFacts
{
    Tr::NetMidiConnectionInfo info;
    bool canConnect = false;
    bool isAddedByAddress = false;
    Tarv::BString lastEnd; // why the last connection ended, if the user should know
};

ConnectionLook lookOf (const PeerFacts& peer);

// Returns "Studio (Zoë's Mac)" if the peer has changed its name since it became known here.
Tarv::BString withNewName (const Tarv::BString& knownName, const Tr::PeerKey&);

// Returns the title of the peer's row.
Tarv::BString makePeerTitle (const Tr::NetMidiIdentity& identity, bool isAddedByAddress);

// Returns one record for each peer: the one with the most advanced state, or the first of several with the
// same state.
std::vector<Tr::NetMidiConnectionInfo> onePerPeer (const std::vector<Tr::NetMidiConnectionInfo>& records);

// Returns the text by which the row tells why a connection ended.
Tarv::BString describeEnd (Tr::DisconnectCode code, const Tarv::BString& reason);

// Like describeEnd, for an attempt that never became a connection. Returns an empty text if this computer
// ended it.
Tarv::BString describeFailure (Tr::ConnectionKind kind, bool closedLocally, Tr::DisconnectCode code,
                               const Tarv::BString& reason);
