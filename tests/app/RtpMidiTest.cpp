// ctest: prompt timeout=1000
#include "app/TwoHubs.h"
#include "support/LongTest.h"
#include "support/WaitFor.h"

#include <map>
#include <sstream>

using std::chrono::seconds;
using namespace support;

namespace
{

class RtpMidiTest : public TwoHubs
{
protected:
    RtpMidiTest() : TwoHubs ({ "-rtpc", "-rtph", { "-rtphEnableDiscoverable" } }) {}

    // Starts the script on the third computer.
    std::unique_ptr<HostProcess> startPeer (TypedCommands words)
    {
        words.insert (words.begin(), { "/usr/bin/python3", scriptPath ("rtp_midi_peer.py") });
        return hosts->start (2, words);
    }
};

} // namespace

TEST_F (RtpMidiTest, hubsFindEachOtherAndPlay)
{
    serving = startHub (*server);
    connecting = startHub (*client);
    server->command ({ "-rtphEnableDiscoverable" });
    ASSERT_TRUE (connecting->waitForLine ("RTP-MIDI Client: device 'host0' discovered")) << tellStory();
    callAndAccept();
    expectSysExArrives (65536);
    end (*connecting);
    EXPECT_TRUE (serving->waitForLine ("session terminated")) << serving->output();
    end (*serving);
}

// The users of both computers call the other one, and neither is asked. One of the two sessions stays, so
// each note arrives once.
TEST_F (RtpMidiTest, hubsThatCallEachOtherAtOncePlay)
{
    serving = startHub (*server, protocol.discoverable);
    connecting = startHub (*client, protocol.discoverable);
    ASSERT_TRUE (serving->waitForLine ("RTP-MIDI Client: device 'host1' discovered")
                 && connecting->waitForLine ("RTP-MIDI Client: device 'host0' discovered"))
        << tellStory();
    const auto tellBoth = [&] (const char* word)
    {
        for (auto* hub : { serving.get(), connecting.get() })
            hub->send (SIGSTOP);
        const auto first = server->start ({ word, client->name }),
                   second = client->start ({ word, server->name });
        std::this_thread::sleep_for (std::chrono::milliseconds (500)); // until both commands have been sent
        for (auto* hub : { serving.get(), connecting.get() })
            hub->send (SIGCONT);
        first->finish();
        second->finish();
    };
    for (int cycle = 0; cycle < 3 && ! HasFatalFailure(); ++cycle)
    {
        SCOPED_TRACE (cycle);
        tellBoth ("-rtpcConnect");
        startInstruments();
        expectAllArrives (10);
        tellBoth ("-rtpcDisconnect"); // the session belongs either to the client or to the host
        tellBoth ("-rtphDisconnect");
    }
    end (*connecting);
    end (*serving);
}

// An analyser that knows the standards reads all packets between the two, from the first one on.
TEST_F (RtpMidiTest, speaksByTheStandard)
{
    const auto file = std::string (getenv ("HOME")) + "/session.pcap";
    const auto capture = hosts->start (1, { "tshark", "-i", "eth0", "-f", "udp", "-w", file });
    ASSERT_TRUE (support::waitFor ([&] { return std::filesystem::exists (file); })); // It captures now.
    connect();
    std::vector<std::string> played;
    for (int note = 20; note < 70; ++note)
    {
        const std::string text = Tarv::BString::format ("90 %02X 40", note).c_str();
        played.push_back (std::to_string (note));
        atServer->play (text);
        atClient->play (text);
        EXPECT_TRUE (atClient->hear (text, seconds (5)) && atServer->hear (text, seconds (5)));
    }
    expectSysExArrives (10000);
    end (*connecting);
    end (*serving);
    capture->send (SIGINT);
    capture->wait();

    const int port = std::stoi (valueBehind (storyOf (*connecting), " local ports: "));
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
        std::string kind, malformed, source, note;
        std::getline (
            std::getline (std::getline (std::getline (fields, kind, ','), malformed, ','), source, ','), note,
            ',');
        ++kinds[kind];
        EXPECT_TRUE (malformed.empty()) << *line;
        auto& notes = source == "5005" ? fromServer : fromClient;
        if (! note.empty() && note != "16" && notes.size() < played.size())
            notes.push_back (note); // note 16 was played by `reaches`, and the ends of the notes come later
    }
    for (const auto& [kind, count] : kinds)
        EXPECT_TRUE (kind == "AppleMIDI" || kind == "RTP-MIDI") << kind << " " << count;
    EXPECT_EQ (fromServer, played);
    EXPECT_EQ (fromClient, played);
}

// A third computer knows all numbers of the session. A program that gets no processor time for seconds is
// silent, and rightly loses its session to the stranger. So this test is marked as "prompt".
TEST_F (RtpMidiTest, strangersGetNothingAndDisturbNoSession)
{
    serving = startHub (*server, protocol.discoverable);
    connecting = startHub (*client);
    ASSERT_TRUE (connecting->waitForLine ("RTP-MIDI Client: device 'host0' discovered")) << tellStory();
    callAndAccept();

    const auto story = storyOf (*serving), token = valueBehind (story, "IN (Invitation) token=");
    const auto attack = [&] (int host, const std::string& port, const std::string& name,
                             const std::string& ssrc) {
        return startPeer ({ "stranger", NetworkHosts::address (host), port, name, token, ssrc });
    };
    const auto atHost =
        attack (0, "5004", "host1", valueBehind (story, "IN (Invitation) token=" + token + " ssrc="));
    const auto atCaller = attack (1, valueBehind (storyOf (*connecting), " local ports: "), "host0",
                                  valueBehind (story, "OK (Invitation Accepted) token=" + token + " ssrc="));
    ASSERT_TRUE (atHost->waitForLine ("ready") && atCaller->waitForLine ("ready"));

    expectAllArrives (5000);
    for (auto* stranger : { atHost.get(), atCaller.get() })
    {
        stranger->writeLine ("");
        EXPECT_TRUE (stranger->waitForLine ("done")) << stranger->output();
        EXPECT_EQ (stranger->output().find ("heard"), std::string::npos)
            << stranger->output() << storyOf (*serving);
    }
    end (*connecting);
    end (*serving);
}

// A device is announced with another name than it sends, and comes back at another port.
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
            announcer->finish(); // withdraws the service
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
        // The note is played repeatedly, because the ports may not exist yet.
        const std::string note = "90 " + port.substr (2) + " 40";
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

// Between the two is a relay that loses datagrams. One session is idle, the other one has 200 notes a second
// and SysEx.
class RtpMidiLoss : public RtpMidiTest, public testing::WithParamInterface<std::pair<bool, int>>
{
};

TEST_P (RtpMidiLoss, playsOn)
{
    const auto [isBusy, duration] = GetParam();
    serving = startHub (*server, { "-rtphAllowAll" });
    const auto relay = startPeer ({ "relay", NetworkHosts::address (0), "5004" });
    ASSERT_TRUE (relay->waitForLine ("ready"));
    connecting = startHub (*client, { "-rtpcDisableDiscovery" });
    client->command ({ "-rtpcAddManualIP", NetworkHosts::address (2) + ":7000 Far" });
    client->command ({ "-rtpcConnect", "Far" });
    // The relay has another address than "host0", so the port has another name.
    const auto findPort = [] (HostProcess& hub)
    {
        const std::string before = "Adding virtual MIDI IN/OUT port: ";
        EXPECT_TRUE (hub.waitForLine (before)) << hub.output();
        const auto start = hub.output().rfind (before) + before.size();
        return hub.output().substr (start, hub.output().find ('\n', start) - start);
    };
    atServer.emplace (*server, findPort (*serving));
    atClient.emplace (*client, findPort (*connecting));
    joinInstruments();

    const auto sysEx = sysExText (5000);
    const auto end = std::chrono::steady_clock::now() + seconds (duration);
    for (int i = 0; std::chrono::steady_clock::now() < end; ++i)
    {
        std::this_thread::sleep_for (std::chrono::milliseconds (5));
        if (! isBusy)
            continue;
        const std::string note = Tarv::BString::format ("90 %02X 40", i % 128).c_str();
        for (auto* player : { &*atServer, &*atClient })
        {
            player->play (i % 400 == 0 ? sysEx : note);
            for (const auto& heard : player->take (1000, std::chrono::milliseconds (0)))
                EXPECT_TRUE (heard.size() == 8 || heard == sysEx) << heard.size();
        }
    }
    relay->writeLine ("");
    EXPECT_TRUE (relay->waitForLine ("dropped"));
    EXPECT_TRUE (reaches (*atServer, *atClient) && reaches (*atClient, *atServer));
    const auto countLost = [] (HostProcess& hub)
    {
        const std::string before = "unrecoverable packet loss of ";
        const auto story = storyOf (hub);
        int lost = 0;
        for (auto at = story.find (before); at != std::string::npos; at = story.find (before, at + 1))
            lost += std::stoi (story.substr (at + before.size()));
        return std::to_string (lost);
    };
    std::string counted;
    EXPECT_TRUE (support::waitFor (
        [&] // the hubs count every three seconds
        {
            counted = "dropped " + countLost (*serving) + " " + countLost (*connecting);
            return relay->output().find (counted + "\n") != std::string::npos;
        }))
        << counted << relay->output();
    for (const auto* hub : { serving.get(), connecting.get() })
        EXPECT_EQ (hub->output().find ("disconnect"), std::string::npos) << hub->output();
    std::cout << (isBusy ? "busy: " : "idle: ") << counted << std::endl;
}

INSTANTIATE_TEST_SUITE_P (Both, RtpMidiLoss,
                          testing::ValuesIn (isLongTest ? std::vector{ std::pair (false, 180),
                                                                       std::pair (true, 180) }
                                                        : std::vector{ std::pair (true, 10) }));
