// ctest: timeout=1200
#include "app/Computers.h"
#include "support/LongTest.h"

#include <algorithm>

using std::chrono::milliseconds;
using std::chrono::seconds;
using std::chrono::steady_clock;
using support::Computer;
using support::Instrument;
using support::NetworkHosts;
using support::TypedCommands;
using Tarv::BString;

using PlayTogether = support::ComputersTest;

TEST_F (PlayTogether, afterTheRightPassword)
{
    NetworkHosts hosts (2);
    const Computer server (hosts, 0), client (hosts, 1);
    const auto serving = startHub (server, { "-netPassword", "secret" }), connecting = startHub (client);

    client.command ({ "-netConnect", server.name });
    ASSERT_TRUE (connecting->waitForLine ("wants its password")) << connecting->output();
    const auto guess = client.start ({ "-netSendPassword", "guess" });
    EXPECT_TRUE (guess->waitForLine ("Wrong password")) << guess->output();
    EXPECT_EQ (guess->finish(), 0);
    client.command ({ "-netSendPassword", "secret" });
    EXPECT_TRUE (playTogether (server, client));
    end (*connecting);
    end (*serving);
}

// The client has opened a single port of the server. When both programs start again, this port exists before
// the server runs.
TEST_F (PlayTogether, throughAPortOfTheOther)
{
    NetworkHosts hosts (2);
    const Computer server (hosts, 0), client (hosts, 1);
    server.save ("MIDI.virtual", "UserPorts", R"(["Synth"])");
    client.save ("NetMIDI.SubPorts", "Ports", R"([{"Host":"host0","DirectPorts":["Synth Virtual"]}])");
    for (const auto& [serverWords, clientWords] :
         { std::pair<TypedCommands, TypedCommands>{ { "-netAllowAll" }, { "-netConnect", server.name } },
           {} })
    {
        const auto connecting = client.start (clientWords);
        std::unique_ptr<support::HostProcess> serving;
        {
            Instrument keys (client, "host0:Synth Virtual");
            const bool isAgain = clientWords.empty();
            ASSERT_TRUE (! isAgain || keys.join()) << storyOf (*connecting);
            serving = server.start (serverWords);
            Instrument synth (server, "Synth");
            ASSERT_TRUE (synth.join() && (isAgain || keys.join()));
            EXPECT_TRUE (reaches (synth, keys) && reaches (keys, synth));
            const std::string sysEx = "F0 7D 01 02 03 F7";
            keys.play (sysEx);
            EXPECT_TRUE (synth.hear (sysEx, seconds (5)));
            synth.play (sysEx);
            EXPECT_TRUE (keys.hear (sysEx, seconds (5)));

            // No note hangs when the client ends.
            keys.play ("90 3C 40");
            EXPECT_TRUE (synth.hear ("90 3C 40", seconds (5)));
            connecting->send (SIGTERM);
            EXPECT_TRUE (synth.hear ("80 3C 40", seconds (5)));
        }
        serving->send (SIGTERM);
        for (auto* running : { connecting.get(), serving.get() })
        {
            EXPECT_TRUE (running->waitForLine ("MIDIManager stopped.")) << running->output();
            EXPECT_EQ (running->wait(), 0);
        }
    }
}

// Two hubs translate the MIDI between them, so that only packets in SysEx travel there.
TEST_F (PlayTogether, inUniversalMidiPackets)
{
    NetworkHosts hosts (2);
    const seconds patience (60); // no note may be lost
    const Computer server (hosts, 0, patience), client (hosts, 1, patience);
    const auto serving = server.start ({ "-netAllowAll" }),
               connecting = client.start ({ "-netConnect", server.name });
    const auto translate = [] (const Computer& computer, const Computer& peer)
    {
        const auto from = "From " + peer.name, to = "To " + peer.name;
        computer.command ({ "-midi2AddProxy", "Net", from, to, "-midi2SetType", "Net", "Myself",
                            "-midi2ForceTranslation", "Net", "-midi2MasterEnableUMP", "-midi2Start" });
    };
    {
        Instrument atServer (server, client), atClient (client, server);
        ASSERT_TRUE (atServer.join() && atClient.join());
        ASSERT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer));
        translate (server, client);
        atServer.play ("90 3C 64");
        EXPECT_TRUE (atClient.hear ("F0 7D 14 40 10 3C 00 08 49 24 00 00 F7", seconds (5)));
        translate (client, server);

        std::vector<std::string> played;
        const int count = support::isLongTest ? 10000 : 500;
        for (int i = 0; i < count; ++i)
            played.emplace_back (
                BString::format ("%02X %02X %02X", i % 2 == 0 ? 0x91 : 0x81, i / 2 % 128, 1 + i % 127)
                    .c_str());
        std::string sysEx = "F0 01";
        for (int i = 0; i < 4997; ++i)
            sysEx += BString::format (" %02X", i % 128).c_str();
        played.insert (played.begin() + count / 2, sysEx + " F7");
        std::thread player (
            [&]
            {
                for (const auto& message : played)
                    atServer.play (message);
            });
        const auto heard = atClient.take (played.size(), seconds (30));
        player.join();
        EXPECT_EQ (heard.size(), played.size());
        const auto [lost, instead] = std::mismatch (played.begin(), played.end(), heard.begin(), heard.end());
        EXPECT_EQ (lost, played.end())
            << "number " << lost - played.begin() << " of " << played.size() << ", instead of "
            << lost->substr (0, 20) << ": " << (instead == heard.end() ? "nothing" : instead->substr (0, 20))
            << "\n"
            << serving->output() << connecting->output();
    }
    end (*connecting);
    end (*serving);
}

// Sessions come back by themselves, and no note hangs.
class PlayAgain : public testing::TestWithParam<std::string>
{
};

TEST_P (PlayAgain, afterEveryFault)
{
    if (! support::isLongTest)
        GTEST_SKIP() << "takes minutes";
    NetworkHosts hosts (2);
    const Computer server (hosts, 0), client (hosts, 1);
    const auto startServer = [&] { return server.start ({ "-netAllowAll" }); };
    auto serving = startServer();
    const auto connecting = client.start ({ "-netConnect", server.name });
    Instrument atServer (server, client), atClient (client, server);
    ASSERT_TRUE (atServer.join() && atClient.join());
    ASSERT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer));

    for (int cycle = 1; cycle <= 10; ++cycle)
    {
        const std::string noteOn = "90 3C 40", noteOff = "80 3C 40";
        atServer.play (noteOn);
        atClient.play (noteOn);
        ASSERT_TRUE (atServer.hear (noteOn, seconds (5)) && atClient.hear (noteOn, seconds (5)));

        if (GetParam() == "cable")
        {
            hosts.pullCable (1);
            EXPECT_TRUE (atServer.hear (noteOff, seconds (8)) && atClient.hear (noteOff, seconds (8)));
            hosts.plugCable (1);
        }
        else if (GetParam() == "killed")
        {
            serving->send (SIGKILL);
            EXPECT_TRUE (atClient.hear (noteOff, seconds (40)));
            atServer.sounding.clear(); // a killed program can't end its notes
            serving = startServer();
        }
        else
        {
            connecting->send (SIGSTOP);
            std::this_thread::sleep_for (seconds (20));
            EXPECT_TRUE (atServer.hear (noteOff, seconds (0)));
            connecting->send (SIGCONT);
        }
        const auto repaired = steady_clock::now();
        ASSERT_TRUE (GetParam() != "killed" || atServer.join());
        ASSERT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer));
        const std::chrono::duration<double> time = steady_clock::now() - repaired;
        std::cout << GetParam() << " " << cycle << ": back after " << time.count() << " s" << std::endl;
        EXPECT_LT (time.count(), 10);
        EXPECT_TRUE (atServer.sounding.empty() && atClient.sounding.empty());

        // Empties the pipes, because the hubs drop lines while they are full.
        for (auto* running : { serving.get(), connecting.get() })
            while (running->readLine (milliseconds (0)))
                ;
    }
}

INSTANTIATE_TEST_SUITE_P (Session, PlayAgain, testing::Values ("cable", "killed", "suspended"),
                          [] (const auto& fault) { return fault.param; });
