#pragma once

#include "foundation/BString.h"

#include <optional>

namespace Tr
{

enum class ConnectionKind
{
    outgoing, // we connected to the peer's server
    incoming  // the peer connected to our server
};

enum class DisconnectCode
{
    endedHere = -1, // only for listeners: the user of this computer has ended the session
    userDisconnected = 0,
    shutdown = 1,
    dropped = 2, // the client ended the session to connect again
    doubleConnection = 3,
    notAllowed = 4, // by the user of either side
    rejected = 5,
    other = 6,

    // More exact than `other`
    noPorts,
    notStarted,
    wrongPacket,
    silent,
    lost,
    anotherComputer // has answered in the peer's place
};

// Why a session ends.
struct SessionEnd
{
    DisconnectCode code = DisconnectCode::other;

    // This is sent to the peer, and other versions of this program search it for phrases. So don't change
    // existing texts.
    Tarv::BString text;

    std::optional<ConnectionKind> side = {}; // the side that has ended the session, if it is known

    // These add the side to the text. Without a reason, the text is "user disconnected".
    static SessionEnd by (ConnectionKind side, DisconnectCode, const Tarv::BString& text);
    static SessionEnd byUser (ConnectionKind side, const Tarv::BString& reason = {});

    // Searches the text of a peer for phrases.
    static SessionEnd read (const Tarv::BString& text);
};

DisconnectCode disconnectReasonCode (const Tarv::BString& message); // never more exact than `other`

// Whether our client stops calling the server, and whether our server forgets the client.
bool isFinalForClient (DisconnectCode);
bool isFinalForServer (DisconnectCode);

bool isOther (DisconnectCode); // true for `other` and for the more exact codes

// For the log: which side has ended the session with a peer, and why. `own` is the side of this computer.
Tarv::BString explainEnd (const SessionEnd&, ConnectionKind own, bool wasEstablished);

// The text without " on client" and " on server".
Tarv::BString withoutSides (const Tarv::BString& reason);

// The text that the peer gets when a listener refuses the connection, with or without a reason of its own.
Tarv::BString makeRefusal (const Tarv::BString& listenersReason, ConnectionKind);

// The part of a reason that is meant for users.
Tarv::BString cleanReason (const Tarv::BString& reason);

} // namespace Tr
