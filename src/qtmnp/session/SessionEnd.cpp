#include "qtmnp/session/SessionEnd.h"

namespace Tr
{

using Tarv::BString;

namespace
{

constexpr char notAllowedPhrase[] = "not allowed -- user disconnected";

bool has (const BString& text, const char* phrase)
{
    return text.indexOf (phrase) >= 0;
}

const char* sideSuffix (ConnectionKind side)
{
    return side == ConnectionKind::incoming ? " on server" : " on client";
}

} // namespace

SessionEnd SessionEnd::by (ConnectionKind side, DisconnectCode code, const BString& text)
{
    return { code, text + sideSuffix (side), side };
}

SessionEnd SessionEnd::byUser (ConnectionKind side, const BString& reason)
{
    return by (side, DisconnectCode::userDisconnected, reason.isEmpty() ? "user disconnected" : reason);
}

SessionEnd SessionEnd::read (const BString& text)
{
    SessionEnd end{ disconnectReasonCode (text), text };
    if (end.code == DisconnectCode::other)
        end.code = has (text, "MIDI setup error")   ? DisconnectCode::noPorts
                   : has (text, "setup error")      ? DisconnectCode::notStarted
                   : has (text, "Protocol Error")   ? DisconnectCode::wrongPacket
                   : has (text, "stale connection") ? DisconnectCode::silent
                   : has (text, "connection ended") ? DisconnectCode::lost
                                                    : DisconnectCode::other;
    for (const auto side : { ConnectionKind::outgoing, ConnectionKind::incoming })
        if (has (text, sideSuffix (side)))
            end.side = side;
    return end;
}

// The first phrase that is found decides.
DisconnectCode disconnectReasonCode (const BString& message)
{
    return has (message, notAllowedPhrase)                                  ? DisconnectCode::notAllowed
           : has (message, "auto-rejected") || has (message, "reject list") ? DisconnectCode::rejected
           : has (message, "user disconnected")                             ? DisconnectCode::userDisconnected
           : has (message, "double connection")                             ? DisconnectCode::doubleConnection
           : has (message, "shutdown")                                      ? DisconnectCode::shutdown
           : has (message, "before connect")                                ? DisconnectCode::dropped
                                                                            : DisconnectCode::other;
}

bool isFinalForServer (DisconnectCode code)
{
    return code == DisconnectCode::userDisconnected || code == DisconnectCode::notAllowed
           || code == DisconnectCode::rejected;
}

bool isFinalForClient (DisconnectCode code)
{
    return isFinalForServer (code) || code == DisconnectCode::doubleConnection;
}

bool isOther (DisconnectCode code)
{
    return code >= DisconnectCode::other;
}

BString explainEnd (const SessionEnd& end, ConnectionKind own, bool wasEstablished)
{
    const bool isOwnWish = end.side == own;
    if (end.code == DisconnectCode::userDisconnected)
        return BString (isOwnWish ? "the user of this computer has " : "the user there has ")
               + (wasEstablished ? "chosen \"Disconnect\""
                  : isOwnWish    ? "refused"
                                 : "refused this computer");
    if (end.code == DisconnectCode::shutdown)
        return isOwnWish ? "this program ends" : "the program there has ended";
    if (end.code == DisconnectCode::lost)
        return "the program there has crashed, or the connection broke";
    return end.code == DisconnectCode::silent ? "it didn't answer" : end.text;
}

BString withoutSides (const BString& reason)
{
    return reason.replaceAll (sideSuffix (ConnectionKind::outgoing), {})
        .replaceAll (sideSuffix (ConnectionKind::incoming), {})
        .trim();
}

BString makeRefusal (const BString& reason, ConnectionKind kind)
{
    const BString side (sideSuffix (kind));
    const bool hasSide = reason.indexOf (side) >= 0;
    if (has (reason, notAllowedPhrase))
        return hasSide ? reason : reason + side;
    if (reason.isEmpty())
        return notAllowedPhrase + side;
    return notAllowedPhrase + (hasSide ? BString() : side) + ": " + reason;
}

BString cleanReason (const BString& reason)
{
    const auto text = withoutSides (reason);
    if (! has (text, notAllowedPhrase))
        return text;
    const auto rest = text.replaceFirst (notAllowedPhrase, {}).trim();
    return rest.startsWith (":") ? rest.substring (1).trim() : rest;
}

} // namespace Tr
