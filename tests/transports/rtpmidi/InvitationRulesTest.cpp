#include "transports/rtpmidi/InvitationRules.h"

#include "transports/rtpmidi/ClockSync.h"

#include <gmock/gmock.h>

using namespace Tr;
using enum RtpMidiState;

namespace
{

constexpr uint32_t token = 7, ssrc = 9;

TEST (InvitationRulesTest, repliesCountOnlyWhileTheyAreExpected)
{
    struct Case
    {
        RtpMidiState state;
        int attempts;
        bool onDataPort;
        uint32_t token, ssrc;
        ReplyAction ok, no;
    };

    using enum ReplyAction;
    const Case cases[] = {
        { Idle, 0, false, token, ssrc, ignore, ignore },
        { InvitationSent, 0, false, token, ssrc, inviteData, end },
        { InvitationSent, 0, false, token + 1, ssrc, ignore, ignore },
        { InvitationSent, 0, false, token, 0, ignore, end },
        { InvitationSent, 5, true, token, 0, ignore, ignore },
        { InvitationSent, 6, true, token, 0, ignore, end },
        { DataInvitationSent, 0, false, token, ssrc, ignore, end },
        { DataInvitationSent, 0, true, token, ssrc, establish, end },
        { DataInvitationSent, 0, true, token, ssrc + 1, ignore, end },
        { DataInvitationSent, 1, true, token, 0, ignore, ignore },
        { DataInvitationSent, 2, true, token, 0, ignore, establish },
        { SessionEstablished, 0, false, token, ssrc, ignore, ignore },
        { SessionEstablished, 0, true, token, ssrc, ignore, ignore },
        { ByeSent, 0, true, token, ssrc, ignore, ignore },
    };
    for (const auto& test : cases)
    {
        SCOPED_TRACE (&test - cases);
        const RtpMidiStanding own{ test.state, token, test.state < DataInvitationSent ? 0 : ssrc,
                                   test.attempts };
        const RtpMidiSessionCommand reply{ test.token, test.ssrc, {} };
        EXPECT_EQ (judgeAcceptance (own, reply, test.onDataPort).action, test.ok);
        EXPECT_EQ (judgeRejection (own, reply, test.onDataPort).action, test.no);
    }
}

TEST (InvitationRulesTest, invitationsToASession)
{
    struct Case
    {
        bool onDataPort;
        RtpMidiState state;
        InvitationAction same, other, nameless; // `other`: a new token
    };

    using enum InvitationAction;
    const Case cases[] = {
        { false, Idle, decide, decide, refuse },
        { false, InvitationReceivedVerifying, decide, decide, refuse },
        { false, InvitationReceived, decide, decide, refuse },
        { false, WaitingForDataInvitation, accept, acceptAnew, refuse },
        { false, SessionEstablished, accept, acceptAnew, refuse },
        { false, InvitationRejectedSent, repeatRejected, repeatRejected, repeatRejected },
        { false, ByeSent, repeatBye, ignore, ignore },
        { true, Idle, refuse, refuse, refuse },
        { true, InvitationReceived, refuse, refuse, refuse },
        { true, WaitingForDataInvitation, establish, establish, establish },
        { true, SessionEstablished, establish, establish, establish },
        { true, InvitationRejectedSent, repeatRejected, refuse, refuse },
        { true, ByeSent, repeatBye, refuse, refuse },
    };
    for (const auto& test : cases)
    {
        SCOPED_TRACE (&test - cases);
        const RtpMidiStanding own{ test.state, token, ssrc };
        EXPECT_EQ (judgeInvitation (own, { token, ssrc, "Studio" }, test.onDataPort, true).action, test.same);
        EXPECT_EQ (judgeInvitation (own, { token + 1, ssrc, "Studio" }, test.onDataPort, true).action,
                   test.other);
        EXPECT_EQ (judgeInvitation (own, { token + 1, ssrc, {} }, test.onDataPort, true).action,
                   test.nameless);
    }
    const RtpMidiStanding playing{ SessionEstablished, token, ssrc };
    EXPECT_EQ (judgeInvitation (playing, { token, ssrc + 1, "Studio" }, true, true).action, refuse);
    EXPECT_EQ (judgeInvitation (playing, { token, ssrc, "Studio" }, true, false).action, refuse);
    EXPECT_EQ (judgeInvitation (playing, { token, ssrc + 1, "Studio" }, false, true).action, acceptAnew);
}

TEST (InvitationRulesTest, onlyThePeerSaysGoodbye)
{
    const RtpMidiStanding playing{ SessionEstablished, token, ssrc };
    EXPECT_EQ (judgeBye ({ Idle, token, ssrc }, { token, ssrc, {} }), ByeAction::ignore);
    EXPECT_EQ (judgeBye (playing, { token, ssrc, {} }), ByeAction::end);
    EXPECT_EQ (judgeBye (playing, { 0, ssrc, {} }), ByeAction::end);
    EXPECT_EQ (judgeBye (playing, { token + 1, ssrc, {} }), ByeAction::ignoreToken);
    EXPECT_EQ (judgeBye (playing, { token, ssrc + 1, {} }), ByeAction::ignoreSsrc);
    EXPECT_EQ (judgeBye (playing, { 0, 0, {} }), ByeAction::ignoreSsrc)
        << "from a host that was started anew";
}

TEST (ClockSyncTest, measuresTheWay)
{
    ClockSync sync;
    sync.asked (1000);
    EXPECT_EQ (sync.countLost (10999), 0);
    EXPECT_EQ (sync.countLost (11000), 1);
    EXPECT_TRUE (sync.answered (true, 1000, 5020, 1040));
    EXPECT_EQ (sync.getLatency(), 2000);
    EXPECT_EQ (sync.countLost (90000), 0);

    EXPECT_FALSE (sync.answered (true, 0, 1, 5));
    EXPECT_FALSE (sync.answered (true, 10, 1, 5));
    EXPECT_FALSE (sync.answered (true, 1000, 1, 1000 + 100010)) << "eleven seconds late";
    EXPECT_EQ (sync.getAverageLatency(), 2000);
    EXPECT_TRUE (sync.answered (true, 2000, 1, 2080)) << "it was never asked";
    EXPECT_EQ (sync.getAverageLatency(), 3000);
    EXPECT_TRUE (sync.answered (false, 1000, 1, 1000)) << "at once";
    EXPECT_EQ (sync.getLatency(), 1);
}

TEST (ClockSyncTest, whatSilenceMeans)
{
    using enum RtpMidiLiveness;
    EXPECT_EQ (checkAsked (1999, 5000), alive);
    EXPECT_EQ (checkAsked (2000, 2000), alive);
    EXPECT_EQ (checkAsked (2000, 2001), gone);
    EXPECT_EQ (checkAsked (3000, 0), alive) << "a packet came in this very millisecond";
    EXPECT_EQ (checkAsked (22000, 30000), alive);
    EXPECT_EQ (checkSilence (61000), alive);
    EXPECT_EQ (checkSilence (61001), gone);
    EXPECT_EQ (checkSilence (183001), wakingUp);
}

} // namespace
