#pragma once

#include "foundation/BString.h"

namespace Tr
{

// The end of a session travels as a text, and its phrases decide what comes next.

enum class ConnectionKind
{
    outgoing, // We connected to the peer's server.
    incoming  // The peer connected to ours.
};

// The numbers are known to the pages of the user interface.
enum class DisconnectCode
{
    userDisconnected = 0,
    shutdown = 1,
    dropped = 2, // of sessions of our server; also the end of a client's old session before a new one
    doubleConnection = 3,
    notAllowed = 4, // by the user of either side
    rejected = 5,
    other = 6
};

DisconnectCode disconnectReasonCode (const Tarv::BString& message);

// The same for sessions of our server, which know no `other`.
DisconnectCode serverDisconnectCode (const Tarv::BString& message);

// Whether our client gives the server up, and whether our server forgets the client.
bool isFinalForClient (DisconnectCode);
bool isFinalForServer (DisconnectCode);

// " on client" or " on server": which side of a session this computer is.
const char* sideSuffix (ConnectionKind);

// The reason without any side.
Tarv::BString withoutSides (const Tarv::BString& reason);

// What the peer is told when a listener refuses the connection, with or without a reason of its own.
Tarv::BString makeRefusal (const Tarv::BString& listenersReason, ConnectionKind);

// The part of a reason that says something to people.
Tarv::BString cleanReason (const Tarv::BString& reason);

} // namespace Tr
