// ctest: timeout=300 address-only
#include "app/Computers.h"
#include "support/WaitFor.h"

using std::chrono::seconds;
using support::Computer;
using support::Instrument;
using support::NetworkHosts;

namespace
{

class ReturningFriends : public support::ComputersTest, public testing::WithParamInterface<size_t>
{
};

} // namespace

// Another router gives a friend who plays another address, also one who has a new name since.
TEST_P (ReturningFriends, haveAnotherAddress)
{
    const auto& protocol = support::protocols[GetParam()];
    NetworkHosts hosts (2);
    const Computer stage (hosts, 0), studio (hosts, 1);
    const auto serving = startHub (stage, protocol.open);
    const auto running = startHub (studio);
    ASSERT_TRUE (running->waitForLine (protocol.found)) << storyOf (*running);
    studio.command ({ protocol.connect, "host0" });
    Instrument atStage (stage, studio), keys (studio, stage);
    ASSERT_TRUE (atStage.join() && keys.join() && reaches (keys, atStage)) << storyOf (*running);
    stage.command ({ protocol.askAgain });

    const auto move = [&] (const std::string& from, const std::string& to)
    {
        hosts.removeAddress (1, "10.66.0." + from + "/24");
        hosts.removeAddress (1, "fd66::" + from + "/64");
        hosts.addAddress (1, "10.66.0." + to + "/24");
        hosts.addAddress (1, "fd66::" + to + "/64");
    };
    const auto play = [&] { return reaches (keys, atStage) || reaches (keys, atStage); };
    move ("2", "77");
    expectWithin (seconds (30), std::string (protocol.name) + ": another address", play);
    studio.command ({ "-netName", "cellar" });
    EXPECT_TRUE (lists (stage, "cellar"));
    EXPECT_TRUE (play());
    move ("77", "78");
    expectWithin (seconds (30), std::string (protocol.name) + ": and another name", play);
    EXPECT_TRUE (support::waitFor ([&] { return countPeers (stage) == 1; })) // without his old name
        << list (stage) << storyOf (*serving) << storyOf (*running);
    end (*running);
    end (*serving);
}

INSTANTIATE_TEST_SUITE_P (All, ReturningFriends, testing::Range (size_t{ 0 }, support::protocols.size()));
