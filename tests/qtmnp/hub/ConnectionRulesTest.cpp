#include "qtmnp/hub/AcceptanceRules.h"
#include "qtmnp/hub/DisconnectReasons.h"

#include <gmock/gmock.h>
#include <string>

namespace Tr
{

TEST (ConnectionRules, readTheReasonOfAnEnd)
{
    using Code = DisconnectCode;

    const struct
    {
        const char* reason;
        Code code;
        bool isFinalForClient, isFinalForServer;
    } cases[] = {
        { "remote user disconnected on server", Code::userDisconnected, true, true },
        { "not allowed -- user disconnected on server: shutdown", Code::notAllowed, true, true },
        { "auto-rejected", Code::rejected, true, true },
        { "in the reject list", Code::rejected, true, true },
        { "shutdown after a double connection", Code::doubleConnection, true, false },
        { "remote shutdown on client", Code::shutdown, false, false },
        { "before connect", Code::dropped, false, false },
        { "User disconnected", Code::other, false, false },
        { "", Code::other, false, false },
    };

    for (const auto& [reason, code, isFinalForClient_, isFinalForServer_] : cases)
    {
        EXPECT_EQ (disconnectReasonCode (reason), code) << reason;
        EXPECT_EQ (isFinalForClient (code), isFinalForClient_) << reason;
        EXPECT_EQ (isFinalForServer (serverDisconnectCode (reason)), isFinalForServer_) << reason;
    }
    EXPECT_EQ (serverDisconnectCode ("stale connection"), Code::dropped);
}

// What the other side reads, and what is left of it for people here.
TEST (ConnectionRules, makeARefusalAndReadItAgain)
{
    const struct
    {
        const char *reason, *sent, *shown;
    } cases[] = {
        { "", "not allowed -- user disconnected on server", "" },
        { "not today", "not allowed -- user disconnected on server: not today", "not today" },
        { "full on server", "not allowed -- user disconnected: full on server", "full" },
        { "not allowed -- user disconnected", "not allowed -- user disconnected on server", "" },
    };

    for (const auto& [reason, sent, shown] : cases)
    {
        EXPECT_EQ (makeRefusal (reason, ConnectionKind::incoming), sent) << reason;
        EXPECT_EQ (cleanReason (sent), shown) << reason;
    }
    EXPECT_EQ (cleanReason ("user disconnected on client on server"), "user disconnected");
}

TEST (ConnectionRules, decideWhoMayComeIn)
{
    // Letters stand for facts: whole identity, veto, all allowed, on the reject list, on the accept list,
    // remembered, gave the password, which is trusted.
    const auto decide = [] (const std::string& letters)
    {
        const auto has = [&] (char letter) { return letters.find (letter) != std::string::npos; };
        return decideAcceptance (
            { has ('i'), has ('v'), has ('a'), has ('r'), has ('y'), has ('m'), has ('p'), has ('t') });
    };

    const struct
    {
        const char* facts;
        Acceptance decision;
    } cases[] = {
        { "va", Acceptance::incompleteIdentity },
        { "iva", Acceptance::vetoed },
        { "iar", Acceptance::accepted },
        { "iry", Acceptance::rejected },
        { "iympt", Acceptance::accepted },
        { "impt", Acceptance::acceptedByPassword },
        { "imp", Acceptance::acceptedAsRemembered },
        { "ip", Acceptance::askUser },
        { "it", Acceptance::askUser },
    };

    for (const auto& [facts, decision] : cases)
        EXPECT_EQ (decide (facts), decision) << facts;
}

} // namespace Tr
