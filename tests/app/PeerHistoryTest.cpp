#include "app/PeerHistory.h"

#include <gtest/gtest.h>
#include <vector>

using Peer = HubFacts::Peer;
using Tarv::BString;

namespace
{

constexpr PeerHistory::Waiting forNothing{ false, false }, forPort{ true, false },
    forPasswordCheck{ true, true };

struct Look
{
    int64_t now;
    Peer state;
    Peer told;
    PeerHistory::Waiting waits = forPort;
};

class OnePeer
{
public:
    // Connection::event after the last look.
    int64_t event = 0;
    PeerHistory history;

    HubFacts::Connection peer;

    void expect (const std::vector<Look>& looks)
    {
        peer.name = "stage";
        for (const auto& [now, state, told, waits] : looks)
        {
            history.beginLook (now, {});
            auto shown = peer;
            shown.state = state;
            history.refine (shown, waits);
            EXPECT_EQ (static_cast<int> (shown.state), static_cast<int> (told)) << now;
            event = shown.event;
        }
    }
};

} // namespace

TEST (PeerHistory, tellsHowLongAStateLasts)
{
    OnePeer own;
    own.expect ({
        { 1000, Peer::neverCame, Peer::neverCame },
        { 2000, Peer::isBeingAsked, Peer::isBeingAsked },
        { 11900, Peer::isBeingAsked, Peer::isBeingAsked },
        { 12000, Peer::isBeingAsked, Peer::isSilent },
        { 13000, Peer::mustLetUsIn, Peer::mustLetUsIn }, // at once, because no password is being checked
        { 14000, Peer::wantsPassword, Peer::wantsPassword },
        { 15000, Peer::mustLetUsIn, Peer::isBeingAsked, forPasswordCheck },
        { 16500, Peer::mustLetUsIn, Peer::mustLetUsIn, forPasswordCheck },
        { 17000, Peer::isConnected, Peer::isBeingAsked },
        { 20000, Peer::isConnected, Peer::isConnected },
        { 21000, Peer::neverCame, Peer::isGone },
        { 22000, Peer::isThere, Peer::isThere },
        { 23000, Peer::isConnected, Peer::isConnected, forNothing },
    });

    // The device reports what its peer's silence means.
    for (const auto meaning : { Peer::isUnanswered, Peer::maybeAsksItsUser, Peer::mustLetUsIn })
    {
        OnePeer other;
        other.peer.connectCommand = "rtpcConnect";
        other.peer.stateWhenSilent = meaning;
        other.expect ({
            { 1000, Peer::isBeingAsked, Peer::isBeingAsked },
            { 2900, Peer::isBeingAsked, Peer::isBeingAsked },
            { 3000, Peer::isBeingAsked, meaning },
            { 5000, Peer::isConnected, Peer::isConnected, forNothing },
            { 6000, Peer::neverCame, Peer::isGone },
        });

        // A friend is called some seconds after the start. Its time to answer begins with the call.
        other.peer.stateWhenSilent = Peer::isBeingAsked;
        other.expect ({ { 7000, Peer::isBeingAsked, Peer::isBeingAsked },
                        { 10000, Peer::isBeingAsked, Peer::isBeingAsked } });
        other.peer.stateWhenSilent = meaning;
        other.expect (
            { { 10300, Peer::isBeingAsked, Peer::isBeingAsked }, { 12000, Peer::isBeingAsked, meaning } });
    }
}

// Two failures may come between two looks.
TEST (PeerHistory, countsWhatFailed)
{
    OnePeer own;
    const auto expectNews = [&] (Peer state, Peer told)
    {
        const auto before = own.event;
        own.expect ({ { 1000, state, told } });
        EXPECT_NE (own.event, before);
    };
    for (int i = 0; i < 2; ++i)
    {
        own.history.passwordRequested ("stage", true);
        expectNews (Peer::wantsPassword, Peer::refusedPassword);
    }
    for (int i = 0; i < 2; ++i)
    {
        own.history.connectionClosed ("stage", true);
        expectNews (Peer::isThere, Peer::refusedUs);
    }

    // A failure is forgotten with the next connection, over whatever protocol.
    const auto lookAtOther = [&] (int64_t now, Peer state)
    {
        HubFacts::Connection other;
        other.name = "stage";
        other.connectCommand = "rtpcConnect";
        other.state = state;
        other.event = 1500; // when it happened
        own.history.beginLook (now, {});
        own.history.refine (other, forNothing);
        return other.state;
    };
    EXPECT_EQ (lookAtOther (1600, Peer::didNotAnswer), Peer::didNotAnswer);
    own.expect ({ { 1600, Peer::isThere, Peer::refusedUs } });
    EXPECT_EQ (lookAtOther (1700, Peer::isConnected), Peer::isConnected);
    EXPECT_EQ (lookAtOther (1800, Peer::refusedUs), Peer::isThere);
    own.expect ({ { 2000, Peer::isThere, Peer::isThere } });
    EXPECT_EQ (own.event, 0);
}

TEST (PeerHistory, knowsWhichPeerHasJustLeft)
{
    PeerHistory history;
    history.beginLook (1000, { { "stage", "id" } });
    EXPECT_FALSE (history.hasJustLeft ("id"));
    history.beginLook (1250, {});
    EXPECT_TRUE (history.hasJustLeft ("id"));
    EXPECT_FALSE (history.hasJustLeft ("another"));
    history.beginLook (4000, {});
    EXPECT_FALSE (history.hasJustLeft ("id")); // what other protocols still show after 3 s is really present
}

// Any device can claim the id of "stage" after "stage" has gone.
TEST (PeerHistory, takesAnIdForAProofOnlyWhereThereIsNone)
{
    const struct
    {
        std::set<BString> provable;
        const char* oldName;
    } cases[] = {
        { {}, "stage" },
        { { "stage" }, "" },
        { { "cellar" }, "" }, // the peer is known by this name
    };

    for (const auto& [provable, oldName] : cases)
    {
        PeerHistory history;
        history.beginLook (1000, { { "stage", "id" } }, provable);
        history.beginLook (2000, { { "cellar", "id" } }, provable);
        HubFacts::Connection peer;
        peer.name = "cellar";
        peer.state = Peer::isThere;
        history.refine (peer, forNothing);
        EXPECT_EQ (peer.oldName, oldName);
        EXPECT_EQ (history.isFormerName ("id", "stage"), ! provable.contains ("stage"));
    }
}

TEST (PeerHistory, forgetsAbsentStrangersAndKeepsPresentPeers)
{
    constexpr int count = 1000;
    PeerHistory history;
    history.beginLook (1, { { "attic", "id" } });
    const auto number = [] (const char* text, int i) { return text + BString::format ("%d", i); };
    for (int i = 0; i < count; ++i)
        for (const auto* name : { "old", "new" })
            history.beginLook (10 + i, { { "cellar", "id" }, { number (name, i), number ("id", i) } });
    EXPECT_TRUE (history.isFormerName ("id", "attic"));
    EXPECT_TRUE (history.isFormerName (number ("id", count - 1), number ("old", count - 1)));
    for (int i = 0; i < count - static_cast<int> (PeerHistory::maxAbsent) - 1; ++i)
        EXPECT_FALSE (history.isFormerName (number ("id", i), number ("old", i))) << i;
}
