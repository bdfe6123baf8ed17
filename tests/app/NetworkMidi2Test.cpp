// ctest: timeout=600
#include "app/TwoHubs.h"
#include "support/WaitFor.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <poll.h>
#include <random>
#include <sys/socket.h>
#include <utility>

using namespace support;
using std::chrono::seconds;

namespace
{

// Relays datagrams between its port 7000 and this port of the first computer. Drops some and swaps others.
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
        std::vector<char> held; // sent after the next one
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

class NetworkMidi2Test : public TwoHubs
{
protected:
    NetworkMidi2Test() : TwoHubs ({ "-nm2c", "-nm2h" }) {}
};

} // namespace

TEST_F (NetworkMidi2Test, hubsFindEachOtherAndPlay)
{
    serving = startHub (*server);
    connecting = startHub (*client);
    ASSERT_TRUE (connecting->waitForLine ("device 'host0' discovered")) << connecting->output();
    ASSERT_TRUE (serving->waitForLine ("device 'host1' discovered")) << serving->output();
    callAndAccept();
    expectSysExArrives (65536);
    end (*connecting);
    EXPECT_TRUE (serving->waitForLine ("power down")) << serving->output();
    end (*serving);
}

TEST_F (NetworkMidi2Test, aPasswordCountsForTheNextTimeToo)
{
    struct Case
    {
        TypedCommands serverWords;
        std::vector<TypedCommands> wrong; // answers
        TypedCommands right;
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
        serving = startHub (*server, serverWords);
        connecting = startHub (*client);
        ASSERT_TRUE (connecting->waitForLine ("device 'host0' discovered")) << connecting->output();
        client->command ({ "-nm2cConnect", server->name });
        ASSERT_TRUE (connecting->waitForLine ("wants its password")) << connecting->output();
        for (const auto& answer : wrong)
        {
            client->command (answer);
            ASSERT_TRUE (connecting->waitForLine ("(wrong ")) << connecting->output();
        }
        client->command (right);
        startInstruments();

        end (*connecting);
        end (*serving);
        serving = startHub (*server);
        connecting = startHub (*client);
        joinInstruments();
        client->command ({ "-nm2cDisconnect", server->name });
        EXPECT_TRUE (connecting->waitForLine ("disconnect by local"));
        end (*connecting);
        end (*serving);
    }
}

// The two have called each other, so the client's user is asked two questions. Either may come first.
TEST_F (NetworkMidi2Test, theUserIsNotAskedForThePasswordOfAConnectedPeer)
{
    serving = startHub (*server, { "-nm2hEnablePasswordAuth", "secret" });
    connecting = startHub (*client);
    ASSERT_TRUE (connecting->waitForLine ("device 'host0' discovered")) << connecting->output();
    ASSERT_TRUE (serving->waitForLine ("device 'host1' discovered")) << serving->output();
    const auto isAsked = [&] { return list (*client).find ("wants its password") != std::string::npos; };
    client->command ({ "-nm2cConnect", server->name });
    ASSERT_TRUE (waitFor (isAsked)) << tellStory();
    server->command ({ "-nm2cConnect", client->name });
    ASSERT_TRUE (connecting->waitForLine ("-nm2hConnect host0")) << tellStory();
    client->command ({ "-nm2hConnect", server->name });
    startInstruments();
    EXPECT_TRUE (waitFor ([&] { return ! isAsked(); })) << list (*client);

    client->command ({ "-nm2cConnect", server->name });
    ASSERT_TRUE (connecting->waitForLine ("Password Authentication Required")) << tellStory();
    EXPECT_TRUE (waitFor ([&] { return ! isAsked(); })) << list (*client);
    EXPECT_TRUE (plays()) << tellStory();
    end (*connecting);
    end (*serving);
}

// A keyboard of the server is an endpoint of its own. It is unplugged and plugged in again. Then the hub
// restarts and gets another name.
TEST_F (NetworkMidi2Test, aSinglePortIsAnEndpoint)
{
    const auto plugIn = [&] { return std::make_unique<Keyboard> (*server, "Keys"); };
    auto keys = plugIn();
    serving = startHub (*server, { "-nm2hAllowAll" });
    connecting = startHub (*client);
    ASSERT_TRUE (support::waitFor ([&] { return list (*server).find ("Keys") != std::string::npos; }));
    server->command ({ "-netmidi2ExposeDirectHost", "Keys" });
    ASSERT_TRUE (connecting->waitForLine ("device 'host0:Keys' discovered"))
        << serving->output() << connecting->output();
    client->command ({ "-nm2cConnect", "host0:Keys" });
    atClient.emplace (*client, "host0:Keys");
    ASSERT_TRUE (atClient->join()) << connecting->output();
    EXPECT_TRUE (reaches (*keys, *atClient) && reaches (*atClient, *keys));

    keys.reset();
    EXPECT_TRUE (connecting->waitForLine ("power down")) << connecting->output();
    keys = plugIn();
    EXPECT_TRUE (reaches (*keys, *atClient) && reaches (*atClient, *keys))
        << serving->output() << connecting->output();

    end (*serving);
    serving = startHub (*server);
    EXPECT_TRUE (reaches (*keys, *atClient) && reaches (*atClient, *keys))
        << serving->output() << connecting->output();
    server->command ({ "-netName", "Stage" });
    EXPECT_TRUE (connecting->waitForLine ("name change to 'Stage:Keys'")) << connecting->output();
    EXPECT_TRUE (reaches (*keys, *atClient) && reaches (*atClient, *keys)) << serving->output();
    server->command ({ "-netmidi2UnexposeDirectHost", "Keys" });
    EXPECT_TRUE (connecting->waitForLine ("'host0:Keys' vanished")) << connecting->output();
    end (*connecting);
    end (*serving);
}

// The port's service keeps its name when the computer gets another one.
TEST_F (NetworkMidi2Test, aSinglePortOfARenamedComputerIsListedOnce)
{
    const Keyboard keys (*server, "Keys");
    serving = startHub (*server);
    connecting = startHub (*client);
    ASSERT_TRUE (support::waitFor ([&] { return list (*server).find ("Keys") != std::string::npos; }));
    server->command ({ "-netmidi2ExposeDirectHost", "Keys" });
    ASSERT_TRUE (connecting->waitForLine ("device 'host0:Keys' discovered")) << connecting->output();
    server->command ({ "-netName", "Stage" });
    EXPECT_TRUE (connecting->waitForLine ("device 'Stage:Keys' discovered")) << connecting->output();
    // On a busy computer, the old name may vanish before the new one is discovered.
    const std::string vanished = "device 'host0:Keys' vanished";
    EXPECT_TRUE (connecting->output().find (vanished) != std::string::npos
                 || connecting->waitForLine (vanished))
        << connecting->output();
    end (*connecting);
    end (*serving);
}

// A device with a program of another maker, as a host and as a client.
TEST_F (NetworkMidi2Test, playsWithAnothersProgram)
{
    const auto startPeer = [&] (TypedCommands words)
    {
        words.insert (words.begin(), { "/usr/bin/python3", scriptPath ("network_midi2_peer.py") });
        return hosts->start (1, words);
    };
    const auto hub = startHub (*server, { "-nm2hAllowAll" });
    const auto tryBothWays = [&] (HostProcess& peer, const std::string& name)
    {
        ASSERT_TRUE (peer.waitForLine ("connected")) << hub->output();
        Instrument here (*server, name);
        ASSERT_TRUE (here.join()) << hub->output();
        const auto isRouted = [&] // routes start a moment after the port exists
        {
            peer.writeLine ("80 01 40");
            return here.hear ("80 01 40", std::chrono::milliseconds (50));
        };
        ASSERT_TRUE (waitFor (isRouted)) << hub->output();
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
    const auto startKeys = [&] {
        return startPeer ({ "Keys", "keys-1", "client", NetworkHosts::address (0), port });
    };
    auto keys = startKeys();
    tryBothWays (*keys, "Keys");

    // The peer's program is killed, and starts again while the hub is still ending the old session.
    keys->send (SIGKILL);
    keys->wait();
    const auto disconnecting = server->start ({ "-nm2hDisconnect", "Keys" });
    ASSERT_TRUE (hub->waitForLine ("disconnect by local")) << hub->output();
    keys = startKeys();
    EXPECT_TRUE (keys->waitForLine ("connected by invitation 1")) << keys->output() << storyOf (*hub);
    keys->writeLine ("bye");
    EXPECT_TRUE (hub->waitForLine ("terminated by user")) << hub->output();
    end (*hub);
}

// A third computer knows the client's name and id, which every device can hear.
TEST_F (NetworkMidi2Test, strangersGetNothingAndDisturbNoSession)
{
    serving = startHub (*server);
    connecting = startHub (*client);
    ASSERT_TRUE (connecting->waitForLine ("device 'host0' discovered")) << connecting->output();
    callAndAccept();

    const auto id = valueBehind (serving->output(), "Invitation 'host1' id=");
    const auto stranger = hosts->start (2, { "/usr/bin/python3", scriptPath ("network_midi2_peer.py"),
                                             "host1", id, "stranger", NetworkHosts::address (0),
                                             valueBehind (serving->output(), "listening on UDP port ") });
    ASSERT_TRUE (stranger->waitForLine ("ready"));
    expectAllArrives (5000);
    stranger->writeLine ("");
    EXPECT_TRUE (stranger->waitForLine ("done")) << stranger->output();
    EXPECT_EQ (stranger->output().find ("accepted"), std::string::npos)
        << stranger->output() << storyOf (*serving);
    end (*connecting);
    end (*serving);
}

// Between the two is a relay that drops one datagram in ten and swaps others.
TEST_F (NetworkMidi2Test, losesNothingOnABadNetwork)
{
    serving = startHub (*server, { "-nm2hAllowAll" });
    const auto port = std::stoi (valueBehind (storyOf (*serving), "listening on UDP port "));
    const auto relay = hosts->start (2, [&] { return runRelay (port); });
    connecting = startHub (*client, { "-nm2cDisableDiscovery" });
    client->command ({ "-nm2cAddManualIP", NetworkHosts::address (2) + ":7000 Far" });
    client->command ({ "-nm2cConnect", "Far" });
    ASSERT_TRUE (connecting->waitForLine ("Invitation Accepted")) << connecting->output();
    startInstruments();
    expectAllArrives (10000);
    expectSysExArrives (256 * 1024);
    end (*connecting);
    end (*serving);
}
