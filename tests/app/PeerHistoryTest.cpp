#include "app/PeerHistory.h"

#include <gtest/gtest.h>

using Peer = HubFacts::Peer;
using Tarv::BString;

namespace
{

// What is told of a peer that stands so at this time.
Peer look (PeerHistory& history, int64_t now, Peer state, const char* connectWord = "netConnect")
{
    history.beginLook (now, {});
    HubFacts::Connection peer;
    peer.name = "stage";
    peer.state = state;
    peer.connectWord = connectWord;
    history.refine (peer, true);
    return peer.state;
}

} // namespace

TEST (PeerHistory, saysWhatAStateMeans)
{
    PeerHistory history;
    EXPECT_EQ (look (history, 1000, Peer::neverCame), Peer::neverCame);
    EXPECT_EQ (look (history, 2000, Peer::isBeingAsked), Peer::isBeingAsked);
    EXPECT_EQ (look (history, 11900, Peer::isBeingAsked), Peer::isBeingAsked);
    EXPECT_EQ (look (history, 12000, Peer::isBeingAsked), Peer::isSilent);
    EXPECT_EQ (look (history, 12000, Peer::isBeingAsked, "rtpcConnect"), Peer::isBeingAsked);
    EXPECT_EQ (look (history, 14000, Peer::isBeingAsked, "rtpcConnect"), Peer::mustLetUsIn);

    EXPECT_EQ (look (history, 15000, Peer::wantsPassword), Peer::wantsPassword);
    EXPECT_EQ (look (history, 16000, Peer::mustLetUsIn), Peer::isBeingAsked) << "It looks at the password.";
    history.passwordRequested ("stage", true);
    EXPECT_EQ (look (history, 17000, Peer::wantsPassword), Peer::refusedPassword);
    EXPECT_EQ (look (history, 18000, Peer::mustLetUsIn), Peer::isBeingAsked);
    EXPECT_EQ (look (history, 20000, Peer::mustLetUsIn), Peer::mustLetUsIn);
    history.connectionClosed ("stage", true);
    EXPECT_EQ (look (history, 21000, Peer::isThere), Peer::refusedUs);

    EXPECT_EQ (look (history, 22000, Peer::isConnected), Peer::isBeingAsked) << "It has no port yet.";
    EXPECT_EQ (look (history, 25000, Peer::isConnected), Peer::isConnected);
    EXPECT_EQ (look (history, 26000, Peer::neverCame), Peer::isGone);
    EXPECT_EQ (look (history, 27000, Peer::isThere), Peer::isThere);
}

TEST (PeerHistory, forgetsStrangersAndNobodyWhoIsHere)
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
    for (int i = 0; i < count - static_cast<int> (PeerHistory::mostAbsent) - 1; ++i)
        EXPECT_FALSE (history.isFormerName (number ("id", i), number ("old", i))) << i;
}
