// ctest: timeout=300
#include "app/Computers.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <random>
#include <sys/socket.h>
#include <utility>

using namespace support;
using std::chrono::milliseconds;
using std::chrono::seconds;
using std::chrono::steady_clock;
using Tarv::BString;

namespace
{

BString makeSysEx (int size)
{
    std::vector<uint8_t> bytes (static_cast<size_t> (size));
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<uint8_t> (i / 50 & 0x7F);
    bytes.front() = 0xF0;
    bytes.back() = 0xF7;
    return BString::hexDump (bytes.data(), size);
}

// What follows the text, up to the next blank or dot.
std::string valueBehind (const std::string& output, const std::string& text)
{
    const auto start = output.rfind (text);
    return start == std::string::npos
               ? std::string()
               : output.substr (start + text.size(),
                                output.find_first_of (" .\n", start + text.size()) - start - text.size());
}

std::string drain (HostProcess& hub)
{
    while (hub.readLine (milliseconds (100)))
        ;
    return hub.output();
}

// One note each millisecond, both ways at once: whole, once and in order.
void expectAllArrives (Instrument& one, Instrument& other, int count)
{
    std::vector<std::string> notes;
    for (int i = 0; i < count; ++i)
    {
        const uint8_t note[] = { 0x91, static_cast<uint8_t> (i % 128), static_cast<uint8_t> (i / 128 + 1) };
        notes.emplace_back (BString::hexDump (note, 3).c_str());
    }
    one.hear ("nothing", milliseconds (200)); // of what was played before
    other.hear ("nothing", milliseconds (200));
    for (const auto& note : notes)
    {
        one.play (note);
        other.play (note);
    }
    EXPECT_EQ (other.take (notes.size(), seconds (5)), notes);
    EXPECT_EQ (one.take (notes.size(), seconds (5)), notes);
}

// From port 7000 to the port of the first host, and back.
int runRelay (int port)
{
    const auto makeAddress = [] (const std::string& host, int number)
    {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons (static_cast<uint16_t> (number));
        inet_pton (AF_INET, host.c_str(), &address.sin_addr);
        return address;
    };

    struct Side
    {
        int socket = ::socket (AF_INET, SOCK_DGRAM, 0);
        sockaddr_in peer{};
        std::vector<char> held; // goes out behind the next one
    };

    Side sides[2];
    const auto own = makeAddress ("0.0.0.0", 7000);
    if (bind (sides[0].socket, reinterpret_cast<const sockaddr*> (&own), sizeof own) != 0)
        return 1;
    sides[1].peer = makeAddress (NetworkHosts::address (0), port);
    std::minstd_rand random (1);
    for (;;)
    {
        pollfd wanted[] = { { sides[0].socket, POLLIN, 0 }, { sides[1].socket, POLLIN, 0 } };
        poll (wanted, 2, 20);
        for (int i = 0; i < 2; ++i)
        {
            auto& target = sides[1 - i];
            const auto send = [&] (const std::vector<char>& datagram)
            {
                sendto (target.socket, datagram.data(), datagram.size(), 0,
                        reinterpret_cast<const sockaddr*> (&target.peer), sizeof target.peer);
            };
            std::vector<char> datagram;
            if ((wanted[i].revents & POLLIN) != 0)
            {
                datagram.resize (2000);
                socklen_t length = sizeof sides[i].peer;
                datagram.resize (static_cast<size_t> (
                    std::max<ssize_t> (recvfrom (sides[i].socket, datagram.data(), datagram.size(), 0,
                                                 reinterpret_cast<sockaddr*> (&sides[i].peer), &length),
                                       0)));
                const auto fate = random() % 10;
                if (fate == 0)
                    continue;
                if (fate == 1 && target.held.empty())
                {
                    target.held = std::move (datagram);
                    continue;
                }
                send (datagram);
            }
            if (! target.held.empty())
                send (std::exchange (target.held, {}));
        }
    }
}

// Two computers that don't speak the own protocol.
class NetworkMidi2Test : public testing::Test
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

    std::optional<NetworkHosts> hosts;
    std::optional<Computer> server, client;
};

} // namespace

TEST_F (NetworkMidi2Test, hubsFindEachOtherAndPlay)
{
    const auto serving = startHub (*server), connecting = startHub (*client);
    ASSERT_TRUE (connecting->waitForLine ("device 'host0' discovered", seconds (5))) << connecting->output();
    ASSERT_TRUE (serving->waitForLine ("device 'host1' discovered", seconds (5))) << serving->output();
    client->command ({ "-nm2cConnect", server->name });
    ASSERT_TRUE (serving->waitForLine ("-nm2hConnect host1")) << serving->output();
    server->command ({ "-nm2hConnect", client->name });
    {
        Instrument atServer (*server, *client), atClient (*client, *server);
        ASSERT_TRUE (atServer.join() && atClient.join()) << serving->output() << connecting->output();
        EXPECT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer));
        const auto dump = makeSysEx (65536);
        atServer.play (dump.c_str());
        atClient.play (dump.c_str());
        EXPECT_TRUE (atClient.hear (dump.c_str(), seconds (10)));
        EXPECT_TRUE (atServer.hear (dump.c_str(), seconds (10)));
    }
    end (*connecting);
    EXPECT_TRUE (serving->waitForLine ("power down", seconds (2))) << serving->output();
    end (*serving);
}

TEST_F (NetworkMidi2Test, aPasswordCountsForTheNextTimeToo)
{
    struct Case
    {
        Words serverWords;
        std::vector<Words> wrong; // answers
        Words right;
    };

    const Case cases[] = {
        { { "-nm2hEnablePasswordAuth", "secret" },
          { { "-nm2cSendPassword", "host0", "guess" } },
          { "-nm2cSendPassword", "host0", "secret" } },
        { { "-nm2hAddUser", "Bob [FOH]", "b=1", "-nm2hEnableUserAuth" },
          { { "-nm2cSendUserPassword", "host0", "Bob [FOH]", "guess" } },
          { "-nm2cSendUserPassword", "host0", "Bob [FOH]", "b=1" } },
    };
    for (const auto& [serverWords, wrong, right] : cases)
    {
        SCOPED_TRACE (right[0]);
        auto serving = startHub (*server, serverWords), connecting = startHub (*client);
        ASSERT_TRUE (connecting->waitForLine ("device 'host0' discovered")) << connecting->output();
        client->command ({ "-nm2cConnect", server->name });
        ASSERT_TRUE (connecting->waitForLine ("requires a password")) << connecting->output();
        for (const auto& words : wrong)
        {
            client->command (words);
            ASSERT_TRUE (connecting->waitForLine ("(wrong ")) << connecting->output();
        }
        client->command (right);
        Instrument atServer (*server, *client), atClient (*client, *server);
        ASSERT_TRUE (atServer.join() && atClient.join()) << serving->output() << connecting->output();
        EXPECT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer));

        end (*connecting);
        end (*serving);
        serving = startHub (*server);
        connecting = startHub (*client);
        ASSERT_TRUE (atServer.join() && atClient.join()) << serving->output() << connecting->output();
        EXPECT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer));
        client->command ({ "-nm2cDisconnect", server->name });
        EXPECT_TRUE (connecting->waitForLine ("disconnect by local"));
        end (*connecting);
        end (*serving);
    }
}

// A keyboard of the server is an endpoint of its own. It is pulled out and put back, and the hub starts anew.
TEST_F (NetworkMidi2Test, aSinglePortIsAnEndpoint)
{
    const auto plugIn = [&] { return std::make_unique<Keyboard> (*server, "Keys"); };
    auto keys = plugIn();
    auto serving = startHub (*server, { "-nm2hAllowAll" }), connecting = startHub (*client);
    server->command ({ "-netmidi2ExposeDirectHost", "Keys" });
    ASSERT_TRUE (connecting->waitForLine ("device 'host0:Keys' discovered"))
        << serving->output() << connecting->output();
    client->command ({ "-nm2cConnect", "host0:Keys" });
    Instrument atClient (*client, "host0:Keys");
    ASSERT_TRUE (atClient.join()) << connecting->output();
    EXPECT_TRUE (reaches (*keys, atClient) && reaches (atClient, *keys));

    keys.reset();
    EXPECT_TRUE (connecting->waitForLine ("power down")) << connecting->output();
    keys = plugIn();
    EXPECT_TRUE (reaches (*keys, atClient) && reaches (atClient, *keys))
        << serving->output() << connecting->output();

    end (*serving);
    serving = startHub (*server);
    EXPECT_TRUE (reaches (*keys, atClient) && reaches (atClient, *keys))
        << serving->output() << connecting->output();
    server->command ({ "-netmidi2UnexposeDirectHost", "Keys" });
    EXPECT_TRUE (connecting->waitForLine ("'host0:Keys' vanished")) << connecting->output();
    end (*connecting);
    end (*serving);
}

// A device whose program knows nothing of this one, as a host and as a client.
TEST_F (NetworkMidi2Test, playsWithAnothersProgram)
{
    const auto startPeer = [&] (Words words)
    {
        words.insert (words.begin(),
                      { "/usr/bin/python3", std::string (SUPPORT_FOLDER "/network_midi2_peer.py") });
        return hosts->start (1, words);
    };
    const auto hub = startHub (*server, { "-nm2hAllowAll" });
    const auto tryBothWays = [&] (HostProcess& peer, const std::string& name)
    {
        ASSERT_TRUE (peer.waitForLine ("connected")) << hub->output();
        Instrument here (*server, name);
        ASSERT_TRUE (here.join()) << hub->output();
        for (const std::string message : { "90 3C 40", "F0 7D 01 02 03 04 05 06 07 08 F7", "C5 07" })
        {
            peer.writeLine (message);
            EXPECT_TRUE (here.hear (message, seconds (10))) << message;
            here.play (message);
            EXPECT_TRUE (peer.waitForLine (message, seconds (10))) << peer.output();
        }
    };

    auto announcer = hosts->startZeroconf (1);
    const auto device = startPeer ({ "Desk", "desk-1", "host", "7100" });
    EXPECT_TRUE (device->waitForLine ("ready"));
    announcer->writeLine (
        "announce\tdesk\t_midi2._udp.local.\t7100\tUMPEndpointName=Desk\tProductInstanceId=desk-1");
    ASSERT_TRUE (hub->waitForLine ("device 'Desk' discovered")) << hub->output();
    server->command ({ "-nm2cConnect", "Desk" });
    tryBothWays (*device, "Desk");

    const auto port = valueBehind (hub->output(), "listening on UDP port ");
    const auto keys = startPeer ({ "Keys", "keys-1", "client", NetworkHosts::address (0), port });
    tryBothWays (*keys, "Keys");
    keys->writeLine ("bye");
    EXPECT_TRUE (hub->waitForLine ("terminated by user")) << hub->output();
    end (*hub);
}

// A third computer knows name and id of the client, which everybody can hear.
TEST_F (NetworkMidi2Test, strangersGetNothingAndDisturbNobody)
{
    const auto serving = startHub (*server), connecting = startHub (*client);
    ASSERT_TRUE (connecting->waitForLine ("device 'host0' discovered")) << connecting->output();
    client->command ({ "-nm2cConnect", server->name });
    ASSERT_TRUE (serving->waitForLine ("-nm2hConnect host1")) << serving->output();
    server->command ({ "-nm2hConnect", client->name });
    Instrument atServer (*server, *client), atClient (*client, *server);
    ASSERT_TRUE (atServer.join() && atClient.join()) << serving->output() << connecting->output();
    ASSERT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer));

    const auto id = valueBehind (serving->output(), "Invitation 'host1' id=");
    const auto stranger = hosts->start (2, { "/usr/bin/python3", SUPPORT_FOLDER "/network_midi2_peer.py",
                                             "host1", id, "stranger", NetworkHosts::address (0),
                                             valueBehind (serving->output(), "listening on UDP port ") });
    ASSERT_TRUE (stranger->waitForLine ("ready"));
    expectAllArrives (atServer, atClient, 5000);
    stranger->writeLine ("");
    EXPECT_TRUE (stranger->waitForLine ("done")) << stranger->output();
    EXPECT_EQ (stranger->output().find ("accepted"), std::string::npos)
        << stranger->output() << drain (*serving);
    end (*connecting);
    end (*serving);
}

// Between the two stands a relay that drops every tenth datagram and swaps others.
TEST_F (NetworkMidi2Test, losesNothingOnABadNetwork)
{
    const auto serving = startHub (*server, { "-nm2hAllowAll" });
    const auto port = std::stoi (valueBehind (drain (*serving), "listening on UDP port "));
    const auto relay = hosts->start (2, [&] { return runRelay (port); });
    const auto connecting = startHub (*client, { "-nm2cDisableDiscovery" });
    client->command ({ "-nm2cAddManualIP", NetworkHosts::address (2) + ":7000 Far" });
    client->command ({ "-nm2cConnect", "Far" });
    ASSERT_TRUE (connecting->waitForLine ("Invitation Accepted")) << connecting->output();
    Instrument atServer (*server, *client), atClient (*client, *server);
    ASSERT_TRUE (atServer.join() && atClient.join()) << serving->output() << drain (*connecting);
    ASSERT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer));
    expectAllArrives (atServer, atClient, 10000);
    const auto dump = makeSysEx (256 * 1024);
    atServer.play (dump.c_str());
    atClient.play (dump.c_str());
    EXPECT_TRUE (atClient.hear (dump.c_str(), seconds (20)));
    EXPECT_TRUE (atServer.hear (dump.c_str(), seconds (20)));
    end (*connecting);
    end (*serving);
}

// Faults while a note is held and nothing else is played. Each takes half a minute for the peers to notice.
class NetworkMidi2Fault : public NetworkMidi2Test, public testing::WithParamInterface<std::string>
{
};

TEST_P (NetworkMidi2Fault, DISABLED_playsAgain)
{
    auto serving = startHub (*server, { "-nm2hAllowAll" }), connecting = startHub (*client);
    ASSERT_TRUE (connecting->waitForLine ("device 'host0' discovered")) << connecting->output();
    client->command ({ "-nm2cConnect", server->name });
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
            EXPECT_TRUE (player->join());
        };

        auto repaired = steady_clock::now();
        if (GetParam() == "cable")
        {
            hosts->pullCable (1);
            EXPECT_TRUE (atServer->hear (noteOff, seconds (40)) && atClient->hear (noteOff, seconds (40)));
            hosts->plugCable (1);
            repaired = steady_clock::now();
        }
        else if (GetParam() == "host")
        {
            killAndStart (0, serving, server, atServer);
            EXPECT_TRUE (atClient->hear (noteOff, seconds (15)));
        }
        else
        {
            killAndStart (1, connecting, client, atClient);
            EXPECT_TRUE (atServer->hear (noteOff, seconds (15)));
        }
        ASSERT_TRUE (reaches (*atServer, *atClient) && reaches (*atClient, *atServer));
        const std::chrono::duration<double> time = steady_clock::now() - repaired;
        std::cout << GetParam() << " " << cycle << ": back after " << time.count() << " s" << std::endl;
        EXPECT_LT (time.count(), 15);
        EXPECT_TRUE (atServer->sounding.empty() && atClient->sounding.empty());
        for (auto* running : { serving.get(), connecting.get() }) // A full pipe would stop them.
            while (running->readLine (milliseconds (0)))
                ;
    }
}

INSTANTIATE_TEST_SUITE_P (Session, NetworkMidi2Fault, testing::Values ("cable", "host", "client"),
                          [] (const auto& fault) { return fault.param; });
