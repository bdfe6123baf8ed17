// ctest: link=qtmnp timeout=300
#include "app/Computers.h"
#include "qtmnp/RawPeer.h"

// Who is nobody's peer gets nothing, and leaves nothing behind.
using std::chrono::seconds;
using support::Computer;
using support::NetworkHosts;

namespace
{

// Says to the hub's own protocol, again and again, that it is this peer. Prints "connected" when it is let
// in.
int imitate (const std::string& address, const std::string& name, const std::string& id)
{
    const Tarv::BNetAddress hub (Tarv::BString (address), 37000);
    for (;;)
    {
        auto connection = RawPeer::connectTo (hub);
        platform::setReceiveTimeout (connection.socket, 1000);
        connection.requestSession (name.c_str(), QTMNP_Cap_MIDI, id.c_str());
        if (connection.waitFor (QTMNP_MT_SessionEstablished).type >= 0)
            std::cout << "connected" << std::endl;
    }
}

// Says on the third computer by this protocol that it is "host1", and prints "connected" when it is let in.
std::unique_ptr<support::HostProcess> startImitator (NetworkHosts& hosts, const support::Protocol& protocol,
                                                     const std::string& id, const std::string& hubStory)
{
    const auto hub = NetworkHosts::address (0);
    if (&protocol == &support::protocols[0])
        return hosts.start (2, [=] { return imitate (hub, "host1", id); });
    if (&protocol == &support::protocols[1])
        return hosts.start (2,
                            { "/usr/bin/python3", support::scriptPath ("network_midi2_peer.py"), "host1", id,
                              "client", hub, support::valueBehind (hubStory, "listening on UDP port ") });
    return hosts.start (2, { "/usr/bin/python3", support::scriptPath ("rtp_midi_peer.py"), "app", "6000",
                             "host1", hub, "5004" });
}

// So many, one after the other. Each is let in and leaves.
int visit (const std::string& address, int count)
{
    const Tarv::BNetAddress hub (Tarv::BString (address), 37000);
    for (int i = 0; i < count; ++i)
    {
        const auto name = "Guest " + std::to_string (i);
        auto guest = RawPeer::connectTo (hub);
        guest.requestSession (name.c_str(), QTMNP_Cap_MIDI, name.c_str());
        if (guest.waitFor (QTMNP_MT_SessionEstablished).type < 0)
            return 1;
    }
    std::cout << "done" << std::endl;
    return 0;
}

using Strangers = support::ComputersTest;

class StrangersInGaps : public Strangers, public testing::WithParamInterface<size_t>
{
};

} // namespace

// A cable is out for 3 seconds, three times.
TEST_P (StrangersInGaps, doNotGetThePlaceOfAFriend)
{
    const auto& protocol = support::protocols[GetParam()];
    NetworkHosts hosts (3);
    const Computer stage (hosts, 0), studio (hosts, 1);
    const auto serving = startHub (stage, protocol.open);
    auto running = startHub (studio);
    ASSERT_TRUE (running->waitForLine (protocol.found)) << storyOf (*running);
    studio.command ({ protocol.connect, "host0" });
    ASSERT_TRUE (running->waitForLine ("\"host0\" is connected.")) << storyOf (*running);
    end (*running);
    running = startHub (studio);
    ASSERT_TRUE (running->waitForLine ("\"host0\" is connected.")) << storyOf (*running);
    support::Instrument atStage (stage, studio), keys (studio, stage);
    ASSERT_TRUE (atStage.join() && keys.join() && reaches (keys, atStage)) << storyOf (*running);
    stage.command ({ protocol.askAgain });

    ASSERT_TRUE (studio.hasSaved ("GlobalInstanceId="));
    const auto id = support::valueBehind (studio.savedSettings(), "GlobalInstanceId=");
    const auto stranger = startImitator (hosts, protocol, id, storyOf (*serving));
    for (int i = 0; i < 3; ++i)
    {
        hosts.pullCable (1);
        std::this_thread::sleep_for (seconds (3)); // So long it is out.
        hosts.plugCable (1);
        EXPECT_TRUE (reaches (keys, atStage)) << storyOf (*serving) << storyOf (*running);
    }
    EXPECT_FALSE (stranger->waitForLine ("connected", std::chrono::milliseconds (100))) << storyOf (*serving);
    end (*running);
    end (*serving);
}

INSTANTIATE_TEST_SUITE_P (All, StrangersInGaps, testing::Range (size_t{ 0 }, support::protocols.size()));

TEST_F (Strangers, guessAPasswordNoFasterWithManySessions)
{
    NetworkHosts hosts (2);
    const Computer hub (hosts, 0);
    const auto running = startHub (hub, { "-nm2hEnablePasswordAuth", "secret" });
    const auto port = support::valueBehind (storyOf (*running), "listening on UDP port ");
    const auto guesser =
        hosts.start (1, { "/usr/bin/python3", support::scriptPath ("network_midi2_peer.py"), "Eve", "eve",
                          "guesser", NetworkHosts::address (0), port, "secret" });
    EXPECT_TRUE (guesser->waitForLine ("outside")) << guesser->output() << storyOf (*running);
    std::this_thread::sleep_for (seconds (1)); // This is what a guess costs.
    guesser->writeLine ("");
    EXPECT_TRUE (guesser->waitForLine ("in")) << guesser->output() << storyOf (*running);
    end (*running);
}

TEST_F (Strangers, leaveNothingBehind)
{
    NetworkHosts hosts (2);
    const Computer hub (hosts, 0);
    const auto running = startHub (hub);
    const auto inviteAll = [&]
    {
        const auto inviter = hosts.start (1, { "/usr/bin/python3", support::scriptPath ("rtp_midi_peer.py"),
                                               "crowd", NetworkHosts::address (0), "5004", "100" });
        EXPECT_TRUE (inviter->waitForLine ("done"));
    };
    inviteAll();
    EXPECT_TRUE (lists (hub, "\"Nobody 3\" ("));
    EXPECT_EQ (count (list (hub), "\"Nobody "), 3u) << "Of one address no more may wait.";
    hub.command ({ "-netAllowAll" });
    inviteAll();

    const auto guests = hosts.start (1, [] { return visit (NetworkHosts::address (0), 260); });
    ASSERT_TRUE (guests->waitForLine ("done", seconds (60))) << storyOf (*running);
    EXPECT_TRUE (lists (hub, "\"Guest 259\" "));
    const auto lines = list (hub);
    EXPECT_LE (count ("\n" + lines, "\n\"Guest "), 200u) << lines;
    end (*running);
    EXPECT_EQ (count (hub.savedSettings(), "Nobody"), 0u) << hub.savedSettings();
}
