// ctest: link=qtmnp timeout=300
#include "app/Computers.h"
#include "qtmnp/RawPeer.h"

#include <regex>

// Devices that aren't friends get nothing, and leave nothing behind.
using std::chrono::seconds;
using support::Computer;
using support::NetworkHosts;

namespace
{

// Connects as `count` guests, one after the other. Each is accepted and leaves.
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

// Asks for `count` sessions at once, and keeps them.
int crowdIn (const std::string& address, int count)
{
    std::vector<RawPeer> guests;
    for (int i = 0; i < count; ++i)
    {
        const auto name = "Guest " + std::to_string (i);
        guests.push_back (RawPeer::connectTo ({ Tarv::BString (address), 37000 }));
        guests.back().requestSession (name.c_str(), QTMNP_Cap_MIDI, name.c_str());
    }
    for (;;)
        for (auto& guest : guests)
            guest.waitFor (QTMNP_MT_CapsRequest);
}

using Strangers = support::ComputersTest;

} // namespace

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
    std::this_thread::sleep_for (seconds (1)); // each wrong guess costs this time
    guesser->writeLine ("");
    EXPECT_TRUE (guesser->waitForLine ("in")) << guesser->output() << storyOf (*running);
    end (*running);
}

// The user is asked about three of them at a time. The fourth must not be listed as a server that doesn't
// answer, and the user can accept it.
TEST_F (Strangers, areListedBeforeTheUserIsAskedAboutThem)
{
    NetworkHosts hosts (2);
    const Computer hub (hosts, 0);
    const auto running = startHub (hub);
    const auto crowd = hosts.start (1, [] { return crowdIn (NetworkHosts::address (0), 4); });
    EXPECT_TRUE (lists (hub, " is there. To connect: ")) << list (hub);
    const auto lines = list (hub);
    EXPECT_EQ (count (lines, " wants to connect"), 3u);
    std::smatch fourth;
    ASSERT_TRUE (std::regex_search (
        lines, fourth, std::regex (R"x("(Guest \d)" \(.*\) is there\..* -netConnectOrAccept '\1')x")))
        << lines;
    const auto answer = hub.start ({ "-netConnectOrAccept", fourth[1], "-list" });
    EXPECT_EQ (answer->finish(), 0);
    while (answer->readLine())
        ;
    EXPECT_EQ (answer->output().find (" is there. To connect: "), std::string::npos) << answer->output();
    crowd->send (SIGKILL);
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
    EXPECT_EQ (count (list (hub), "\"Nobody "), 3u) << "Only 3 devices of one address may wait.";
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
