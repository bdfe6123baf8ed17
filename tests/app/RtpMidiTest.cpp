// ctest: timeout=300
#include "app/Computers.h"

#include <map>
#include <sstream>

using std::chrono::seconds;
using namespace support;

namespace
{

std::string makeSysEx (int size)
{
    std::vector<uint8_t> bytes (static_cast<size_t> (size));
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<uint8_t> (i / 50 & 0x7F);
    bytes.front() = 0xF0;
    bytes.back() = 0xF7;
    return Tarv::BString::hexDump (bytes.data(), size).c_str();
}

// What follows the text at its last place, up to the next blank or another border.
std::string valueBehind (const std::string& output, const std::string& text)
{
    const auto start = output.rfind (text);
    if (start == std::string::npos)
        return {};
    const auto rest = output.substr (start + text.size());
    return rest.substr (0, rest.find_first_of (" ./\n"));
}

// Two computers that play by RTP-MIDI, and a third one.
class RtpMidiTest : public testing::Test
{
protected:
    void SetUp() override
    {
        if (const auto reason = NetworkHosts::whyMissing(); ! reason.empty())
            GTEST_SKIP() << reason;
        hosts.emplace (3);
        server.emplace (*hosts, 0);
        client.emplace (*hosts, 1);
    }

    static std::unique_ptr<HostProcess> startHub (const Computer& computer, Words words = {})
    {
        auto hub = computer.start (words);
        EXPECT_TRUE (hub->waitForLine ("MIDIManager started.")) << hub->output();
        return hub;
    }

    static void end (HostProcess& hub)
    {
        hub.send (SIGTERM);
        EXPECT_TRUE (hub.waitForLine ("MIDIManager stopped.")) << hub.output();
        EXPECT_EQ (hub.wait(), 0);
    }

    // At the third computer.
    std::unique_ptr<HostProcess> startPeer (Words words)
    {
        words.insert (words.begin(),
                      { "/usr/bin/python3", std::string (SUPPORT_FOLDER "/rtp_midi_peer.py") });
        return hosts->start (2, words);
    }

    // All that it has told by now.
    static std::string storyOf (HostProcess& hub)
    {
        while (hub.readLine (std::chrono::milliseconds (100)))
            ;
        return hub.output();
    }

    // The client calls, and the user of the server lets it in.
    void connect (HostProcess& serving, HostProcess& connecting) const
    {
        client->command ({ "-rtpcConnect", server->name });
        ASSERT_TRUE (serving.waitForLine ("-rtphConnect host1")) << serving.output() << connecting.output();
        server->command ({ "-rtphConnect", client->name });
    }

    std::optional<NetworkHosts> hosts;
    std::optional<Computer> server, client;
};

} // namespace

TEST_F (RtpMidiTest, hubsFindEachOtherAndPlay)
{
    const auto serving = startHub (*server), connecting = startHub (*client);
    server->command ({ "-rtphEnableDiscoverable" });
    ASSERT_TRUE (connecting->waitForLine ("RTP-MIDI Client: device 'host0' discovered", seconds (5)))
        << serving->output() << connecting->output();
    connect (*serving, *connecting);
    {
        Instrument atServer (*server, *client), atClient (*client, *server);
        ASSERT_TRUE (atServer.join() && atClient.join()) << storyOf (*serving) << storyOf (*connecting);
        EXPECT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer));
        const auto dump = makeSysEx (65536);
        atServer.play (dump);
        atClient.play (dump);
        EXPECT_TRUE (atClient.hear (dump, seconds (10)));
        EXPECT_TRUE (atServer.hear (dump, seconds (10)));
    }
    end (*connecting);
    EXPECT_TRUE (serving->waitForLine ("session terminated", seconds (2))) << serving->output();
    end (*serving);
}

// The port may be closed at once, and the session comes back.
TEST_F (RtpMidiTest, heldNotesEndWithTheSession)
{
    const auto serving = startHub (*server, { "-rtphEnableDiscoverable", "-rtphAllowAll" }),
               connecting = startHub (*client);
    ASSERT_TRUE (connecting->waitForLine ("RTP-MIDI Client: device 'host0' discovered"))
        << connecting->output();
    client->command ({ "-rtpcConnect", server->name });
    Instrument atServer (*server, *client), atClient (*client, *server);
    ASSERT_TRUE (atServer.join() && atClient.join()) << storyOf (*serving) << storyOf (*connecting);
    for (int cycle = 0; cycle < 5; ++cycle)
    {
        SCOPED_TRACE (cycle);
        ASSERT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer)) << storyOf (*serving);
        for (auto* player : { &atServer, &atClient })
            player->play ("90 3C 40");
        ASSERT_TRUE (atServer.hear ("90 3C 40", seconds (5)) && atClient.hear ("90 3C 40", seconds (5)));
        if (cycle % 2 == 0)
            server->command ({ "-rtphStop", "-rtphStart" });
        else
            server->command ({ "-rtphStop" });
        EXPECT_TRUE (atServer.hear ("80 3C 40", seconds (5))) << storyOf (*serving);
        EXPECT_TRUE (atClient.hear ("80 3C 40", seconds (5))) << storyOf (*connecting);
        server->command ({ "-rtphStart" });
    }
    end (*connecting);
    end (*serving);
}

// Both users call the other one, and neither is asked. One of the two sessions stays: each note comes once.
TEST_F (RtpMidiTest, hubsThatCallEachOtherAtOncePlay)
{
    const Words words{ "-rtphEnableDiscoverable" };
    const auto one = startHub (*server, words), other = startHub (*client, words);
    ASSERT_TRUE (one->waitForLine ("RTP-MIDI Client: device 'host1' discovered")
                 && other->waitForLine ("RTP-MIDI Client: device 'host0' discovered"))
        << one->output() << other->output();
    const auto tellBoth = [&] (const char* word)
    {
        for (auto* hub : { one.get(), other.get() })
            hub->send (SIGSTOP);
        const auto first = server->start ({ word, client->name }),
                   second = client->start ({ word, server->name });
        std::this_thread::sleep_for (std::chrono::milliseconds (500)); // The words are on their way.
        for (auto* hub : { one.get(), other.get() })
            hub->send (SIGCONT);
        first->finish();
        second->finish();
    };
    for (int cycle = 0; cycle < 3; ++cycle)
    {
        SCOPED_TRACE (cycle);
        tellBoth ("-rtpcConnect");
        Instrument atServer (*server, *client), atClient (*client, *server);
        ASSERT_TRUE (atServer.join() && atClient.join()) << storyOf (*one) << storyOf (*other);
        ASSERT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer))
            << storyOf (*one) << storyOf (*other);
        for (auto [from, to] : { std::pair (&atServer, &atClient), std::pair (&atClient, &atServer) })
        {
            while (! to->take (1, std::chrono::milliseconds (100)).empty())
                ;
            from->play ("90 3C 40");
            EXPECT_EQ (to->take (2, std::chrono::milliseconds (500)), Words ({ "90 3C 40" }));
        }
        tellBoth ("-rtpcDisconnect"); // It is either a client's session or a host's.
        tellBoth ("-rtphDisconnect");
    }
    end (*one);
    end (*other);
}

// An analyser that knows the standards reads all that the two say, from the first packet on.
TEST_F (RtpMidiTest, speaksByTheStandard)
{
    const auto file = std::string (getenv ("HOME")) + "/session.pcap";
    const auto capture = hosts->start (1, { "tshark", "-i", "eth0", "-f", "udp", "-w", file });
    const auto serving = startHub (*server, { "-rtphEnableDiscoverable", "-rtphAllowAll" }),
               connecting = startHub (*client);
    ASSERT_TRUE (connecting->waitForLine ("RTP-MIDI Client: device 'host0' discovered"))
        << connecting->output();
    client->command ({ "-rtpcConnect", server->name });
    std::vector<std::string> played;
    {
        Instrument atServer (*server, *client), atClient (*client, *server);
        ASSERT_TRUE (atServer.join() && atClient.join()) << storyOf (*serving) << storyOf (*connecting);
        for (int note = 10; note < 60; ++note)
        {
            const std::string text = Tarv::BString::format ("90 %02X 40", note).c_str();
            played.push_back (std::to_string (note));
            atServer.play (text);
            atClient.play (text);
            EXPECT_TRUE (atClient.hear (text, seconds (5)) && atServer.hear (text, seconds (5)));
        }
        atClient.play (makeSysEx (10000));
        EXPECT_TRUE (atServer.hear (makeSysEx (10000), seconds (5)));
    }
    end (*connecting);
    end (*serving);
    capture->send (SIGINT);
    capture->wait();

    const int port = std::stoi (valueBehind (storyOf (*connecting), "created sockets (local ports: "));
    const auto ports = Tarv::BString::format ("udp.port in {5004, 5005, %d, %d}", port, port + 1);
    const auto reading =
        hosts->start (1, { "tshark", "-r", file, "-Y", ports.c_str(), "-T", "fields", "-E", "separator=,",
                           "-e", "_ws.col.Protocol", "-e", "_ws.malformed", "-e", "udp.srcport", "-e",
                           "rtpmidi.note", "-e", "rtpmidi.velocity" });
    std::map<std::string, int> kinds;
    std::vector<std::string> fromServer, fromClient;
    while (const auto line = reading->readLine())
    {
        std::istringstream fields (*line);
        std::string protocol, malformed, source, note;
        std::getline (
            std::getline (std::getline (std::getline (fields, protocol, ','), malformed, ','), source, ','),
            note, ',');
        ++kinds[protocol];
        EXPECT_TRUE (malformed.empty()) << *line;
        auto& notes = source == "5005" ? fromServer : fromClient;
        if (! note.empty() && notes.size() < played.size())
            notes.push_back (note);
    }
    for (const auto& [protocol, count] : kinds)
        EXPECT_TRUE (protocol == "AppleMIDI" || protocol == "RTP-MIDI") << protocol << " " << count;
    EXPECT_EQ (fromServer, played);
    EXPECT_EQ (fromClient, played);
}

// A third computer knows all numbers of the session.
TEST_F (RtpMidiTest, strangersGetNothingAndDisturbNobody)
{
    const auto serving = startHub (*server, { "-rtphEnableDiscoverable" }), connecting = startHub (*client);
    ASSERT_TRUE (connecting->waitForLine ("RTP-MIDI Client: device 'host0' discovered"))
        << connecting->output();
    connect (*serving, *connecting);
    Instrument atServer (*server, *client), atClient (*client, *server);
    ASSERT_TRUE (atServer.join() && atClient.join()) << storyOf (*serving) << storyOf (*connecting);
    ASSERT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer));

    const auto story = storyOf (*serving), token = valueBehind (story, "IN (Invitation) token=");
    const auto attack = [&] (int host, const std::string& port, const std::string& name,
                             const std::string& ssrc) {
        return startPeer ({ "stranger", NetworkHosts::address (host), port, name, token, ssrc });
    };
    const auto atHost =
        attack (0, "5004", "host1", valueBehind (story, "IN (Invitation) token=" + token + " ssrc="));
    const auto atCaller =
        attack (1, valueBehind (storyOf (*connecting), "created sockets (local ports: "), "host0",
                valueBehind (story, "OK (Invitation Accepted) token=" + token + " ssrc="));
    ASSERT_TRUE (atHost->waitForLine ("ready") && atCaller->waitForLine ("ready"));

    atServer.hear ("nothing", std::chrono::milliseconds (200)); // of what was played before
    atClient.hear ("nothing", std::chrono::milliseconds (200));
    std::vector<std::string> notes;
    for (int i = 0; i < 5000; ++i)
    {
        notes.emplace_back (Tarv::BString::format ("91 %02X %02X", i % 128, i / 128 + 1).c_str());
        atServer.play (notes.back());
        atClient.play (notes.back());
    }
    EXPECT_EQ (atClient.take (notes.size(), seconds (5)), notes);
    EXPECT_EQ (atServer.take (notes.size(), seconds (5)), notes);
    for (auto* stranger : { atHost.get(), atCaller.get() })
    {
        stranger->writeLine ("");
        EXPECT_TRUE (stranger->waitForLine ("done")) << stranger->output();
        EXPECT_EQ (stranger->output().find ("heard"), std::string::npos)
            << stranger->output() << storyOf (*serving);
    }
    storyOf (*serving); // A full pipe would swallow their last words.
    storyOf (*connecting);
    end (*connecting);
    end (*serving);
}

// A device that is announced by another name than it says, and comes back at another port.
TEST_F (RtpMidiTest, aDeviceKeepsItsPorts)
{
    auto hub = startHub (*server);
    std::unique_ptr<HostProcess> device, announcer;
    std::optional<Instrument> here;
    for (const std::string port : { "7100", "7110", "7120", "7130" })
    {
        SCOPED_TRACE (port);
        const bool isFirst = port == "7100", isRestarted = port == "7130";
        device.reset();
        device = startPeer ({ "device", port, "Studio.Mac" });
        ASSERT_TRUE (device->waitForLine ("ready"));
        if (announcer != nullptr)
            announcer->finish(); // It says that the service has gone.
        announcer = hosts->startZeroconf (2);
        if (isRestarted)
        {
            end (*hub);
            hub = startHub (*server);
        }
        announcer->writeLine ("announce\tStudio-Mac\t_apple-midi._udp.local.\t" + port);
        if (isFirst)
        {
            ASSERT_TRUE (hub->waitForLine ("device 'Studio-Mac' discovered")) << hub->output();
            server->command ({ "-rtpcConnect", "Studio-Mac" });
        }
        ASSERT_TRUE (device->waitForLine ("connected", seconds (40))) << storyOf (*hub);
        if (isFirst)
            here.emplace (*server, "Studio-Mac");
        if (isFirst || isRestarted)
        {
            ASSERT_TRUE (here->join()) << storyOf (*hub);
        }
        const std::string note = "90 " + port.substr (2) + " 40"; // The ports may still be on their way.
        const auto repeats = [&] (auto&& play, auto&& hear)
        {
            for (int i = 0; i < 100; ++i, play())
                if (hear())
                    return true;
            return false;
        };
        EXPECT_TRUE (repeats ([&] { device->writeLine (note); },
                              [&] { return here->hear (note, std::chrono::milliseconds (100)); }));
        EXPECT_TRUE (repeats ([&] { here->play (note); },
                              [&] { return device->waitForLine (note, std::chrono::milliseconds (100)); }))
            << storyOf (*hub);
    }
    end (*hub);
}

// Between the two stands a relay that loses datagrams: an idle session, and one with 200 notes a second and
// SysEx.
class RtpMidiLoss : public RtpMidiTest, public testing::WithParamInterface<std::pair<bool, int>>
{
};

TEST_P (RtpMidiLoss, playsOn)
{
    const auto [isBusy, duration] = GetParam();
    const auto serving = startHub (*server, { "-rtphAllowAll" });
    const auto relay = startPeer ({ "relay", NetworkHosts::address (0), "5004" });
    ASSERT_TRUE (relay->waitForLine ("ready"));
    const auto connecting = startHub (*client, { "-rtpcDisableDiscovery" });
    client->command ({ "-rtpcAddManualIP", NetworkHosts::address (2) + ":7000 Far" });
    client->command ({ "-rtpcConnect", "Far" });
    const auto findPort = [] (HostProcess& hub) // The relay stands elsewhere, so it is another "host0".
    {
        const std::string before = "Adding virtual MIDI IN/OUT port: ";
        EXPECT_TRUE (hub.waitForLine (before)) << hub.output();
        const auto start = hub.output().rfind (before) + before.size();
        return hub.output().substr (start, hub.output().find ('\n', start) - start);
    };
    Instrument atServer (*server, findPort (*serving)), atClient (*client, findPort (*connecting));
    ASSERT_TRUE (atServer.join() && atClient.join()) << storyOf (*serving) << storyOf (*connecting);

    const auto sysEx = makeSysEx (5000);
    const auto end = std::chrono::steady_clock::now() + seconds (duration);
    for (int i = 0; std::chrono::steady_clock::now() < end; ++i)
    {
        std::this_thread::sleep_for (std::chrono::milliseconds (5));
        if (! isBusy)
            continue;
        const std::string note = Tarv::BString::format ("90 %02X 40", i % 128).c_str();
        for (auto* player : { &atServer, &atClient })
        {
            player->play (i % 400 == 0 ? sysEx : note);
            for (const auto& heard : player->take (1000, std::chrono::milliseconds (0)))
                EXPECT_TRUE (heard.size() == 8 || heard == sysEx) << heard.size();
        }
    }
    relay->writeLine ("");
    EXPECT_TRUE (relay->waitForLine ("dropped"));
    EXPECT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer));
    std::this_thread::sleep_for (seconds (4)); // The hubs count every three seconds.
    const auto countLost = [] (HostProcess& hub)
    {
        const std::string before = "unrecoverable packet loss of ";
        const auto story = storyOf (hub);
        int lost = 0;
        for (auto at = story.find (before); at != std::string::npos; at = story.find (before, at + 1))
            lost += std::stoi (story.substr (at + before.size()));
        EXPECT_EQ (story.find ("disconnect"), std::string::npos) << story;
        return std::to_string (lost);
    };
    const auto counted = "dropped " + countLost (*serving) + " " + countLost (*connecting);
    EXPECT_NE (relay->output().find (counted + "\n"), std::string::npos) << counted << relay->output();
    std::cout << (isBusy ? "busy: " : "idle: ") << counted << std::endl;
}

INSTANTIATE_TEST_SUITE_P (Short, RtpMidiLoss, testing::Values (std::pair (true, 10)));
INSTANTIATE_TEST_SUITE_P (DISABLED_Long, RtpMidiLoss,
                          testing::Values (std::pair (false, 180), std::pair (true, 180)));

// Faults while a note is held and nothing else is played.
class RtpMidiFault : public RtpMidiTest, public testing::WithParamInterface<std::string>
{
};

TEST_P (RtpMidiFault, DISABLED_playsAgain)
{
    auto serving = startHub (*server, { "-rtphEnableDiscoverable", "-rtphAllowAll" }),
         connecting = startHub (*client);
    ASSERT_TRUE (connecting->waitForLine ("RTP-MIDI Client: device 'host0' discovered"))
        << connecting->output();
    client->command ({ "-rtpcConnect", server->name });
    std::optional<Instrument> atServer, atClient;
    atServer.emplace (*server, *client);
    atClient.emplace (*client, *server);
    ASSERT_TRUE (atServer->join() && atClient->join());
    ASSERT_TRUE (reaches (*atServer, *atClient) && reaches (*atClient, *atServer));
    std::this_thread::sleep_for (seconds (6)); // The settings are saved.

    for (int cycle = 1; cycle <= 5; ++cycle)
    {
        SCOPED_TRACE (cycle);
        const std::string noteOn = "90 3C 40", noteOff = "80 3C 40";
        atServer->play (noteOn);
        atClient->play (noteOn);
        ASSERT_TRUE (atServer->hear (noteOn, seconds (5)) && atClient->hear (noteOn, seconds (5)));

        // With its JACK server, which a killed client can leave in an endless loop.
        const auto killAndStart = [&] (int number, std::unique_ptr<HostProcess>& hub,
                                       std::optional<Computer>& computer, std::optional<Instrument>& player)
        {
            hub->send (SIGKILL);
            player->kill();
            player.reset();
            computer.emplace (*hosts, number);
            std::this_thread::sleep_for (seconds (cycle - 1));
            hub = computer->start ({});
            player.emplace (*computer, number == 0 ? *client : *server);
        };

        auto repaired = std::chrono::steady_clock::now();
        if (GetParam() == "cable")
        {
            hosts->pullCable (1);
            ASSERT_TRUE (atClient->hear (noteOff, seconds (25)))
                << storyOf (*serving) << storyOf (*connecting);
            ASSERT_TRUE (atServer->hear (noteOff, seconds (70)))
                << atServer->story() << storyOf (*serving) << storyOf (*connecting);
            hosts->plugCable (1);
            repaired = std::chrono::steady_clock::now();
        }
        else if (GetParam() == "host")
        {
            killAndStart (0, serving, server, atServer);
            repaired = std::chrono::steady_clock::now();
            EXPECT_TRUE (atClient->hear (noteOff, seconds (25)));
            EXPECT_TRUE (atServer->join());
        }
        else
        {
            killAndStart (1, connecting, client, atClient);
            repaired = std::chrono::steady_clock::now();
            EXPECT_TRUE (atServer->hear (noteOff, seconds (25)));
            EXPECT_TRUE (atClient->join());
        }
        ASSERT_TRUE (reaches (*atServer, *atClient) && reaches (*atClient, *atServer))
            << storyOf (*serving) << storyOf (*connecting);
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - repaired;
        std::cout << GetParam() << " " << cycle << ": back after " << time.count() << " s" << std::endl;
        EXPECT_LT (time.count(), 25);
        EXPECT_TRUE (atServer->sounding.empty() && atClient->sounding.empty());
        storyOf (*serving); // A full pipe would stop them.
        storyOf (*connecting);
    }
}

INSTANTIATE_TEST_SUITE_P (Session, RtpMidiFault, testing::Values ("cable", "host", "client"));
