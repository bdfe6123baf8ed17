#include "qtmnp/hub/DisconnectReasons.h"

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

} // namespace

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

DisconnectCode serverDisconnectCode (const BString& message)
{
    const auto code = disconnectReasonCode (message);
    return code == DisconnectCode::other ? DisconnectCode::dropped : code;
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

const char* sideSuffix (ConnectionKind kind)
{
    return kind == ConnectionKind::incoming ? " on server" : " on client";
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
