#include "HubFixture.h"
#include "qtmnp/UDP_MIDI_Directory.h"
#include "support/TcpServer.h"

namespace Tr
{

using testing::Contains;

// The server of a peer, which answers as the test says.
class RawServer
{
public:
    RawServer() : listener (platform::openSocket (AF_INET, SOCK_STREAM, 0))
    {
        platform::setReceiveTimeout (listener, 20000);
        const auto any = Tarv::BNetAddress::makeLocalhost (0);
        EXPECT_EQ (::bind (listener.descriptor(), any.record(), any.recordLength()), 0);
        sockaddr_in bound{};
        socklen_t length = sizeof bound;
        ::getsockname (listener.descriptor(), reinterpret_cast<sockaddr*> (&bound), &length);
        port = ntohs (bound.sin_port);
    }

    // Until then it refuses everybody.
    void open() const { EXPECT_EQ (::listen (listener.descriptor(), 10), 0); }

    // The next client, which has asked for a session.
    RawPeer accept() const
    {
        RawPeer client (platform::Socket (::accept (listener.descriptor(), nullptr, nullptr)));
        EXPECT_EQ (client.waitFor (QTMNP_MT_SessionRequest).type, QTMNP_MT_SessionRequest);
        client.send (QTMNP_MT_Caps, { QTMNP_Cap_MIDI });
        return client;
    }

    const platform::Socket listener;
    uint16_t port = 0;
};

class OutgoingConnections : public HubFixture
{
protected:
    OutgoingConnections() : neighbours ("Neighbours")
    {
        hub.getDirectory()->loopbackOnly = neighbours.loopbackOnly = true;
        EXPECT_TRUE (hub.startDiscovery());
        EXPECT_FALSE (neighbours.start (hub.getDirectory()->getPort()).failed);
        introduce ("Studio", studio);
    }

    ~OutgoingConnections() override { neighbours.stop(); }

    void introduce (const char* name, const RawServer& server)
    {
        auto identity = makeIdentity (name);
        identity.address = Tarv::BNetAddress::anyIPv4.withPort (server.port);
        neighbours.addLocalIdentity (identity);
        EXPECT_TRUE (waitFor ([&] { return hub.findServer (name).has_value(); }));
    }

    RawPeer acceptFully (const RawServer& server)
    {
        auto client = server.accept();
        client.send (QTMNP_MT_SessionEstablished);
        EXPECT_TRUE (waitUntilReady ("Studio"));
        return client;
    }

    UDP_MIDI_Directory neighbours;
    RawServer studio;
};

TEST_F (OutgoingConnections, areTriedUntilTheyStand)
{
    EXPECT_TRUE (hub.connect ("Studio"));
    EXPECT_TRUE (waitFor (
        [&] { return hub.findClientByTarget ("Studio")->getSessionState() == SessionState::pending; }));
    studio.open();

    // A lost session comes back by itself, to the same ports.
    auto session = acceptFully (studio);
    EXPECT_TRUE (play ("Studio", fromHex ("90 3C 40")));
    EXPECT_EQ (session.waitFor (QTMNP_MT_MIDI).payload, fromHex ("90 3C 40"));
    session.close();
    EXPECT_TRUE (waitFor ([&] { return countRoutes ("Studio") == 0; }));
    EXPECT_TRUE (virtualPorts.hasPortName ("Studio"));
    session = acceptFully (studio);

    // Until the other user ends it.
    session.send (QTMNP_MT_Disconnect, toBytes ("user disconnected on server"));
    const std::string end = "disconnected Studio: remote user disconnected on server";
    EXPECT_THAT (heard.events.takeUntil (end), Contains (end));
    EXPECT_FALSE (virtualPorts.hasPortName ("Studio"));
    EXPECT_EQ (hub.findClientByTarget ("Studio")->getSessionState(), SessionState::idle);
}

TEST_F (OutgoingConnections, areGivenUpByTheUser)
{
    EXPECT_TRUE (hub.connect ("Studio"));
    EXPECT_TRUE (waitFor (
        [&] { return hub.findClientByTarget ("Studio")->getSessionState() == SessionState::pending; }));
    EXPECT_TRUE (hub.disconnectByName ("studio", {}));
    EXPECT_EQ (hub.findClientByTarget ("Studio")->getSessionState(), SessionState::idle);
    EXPECT_FALSE (hub.disconnectByName ("studio", {}));
}

TEST_F (OutgoingConnections, keepAPasswordThatWorked)
{
    studio.open();
    const ByteVector mask (510, 0);
    const auto password = [] (RawPeer& client) { return client.waitFor (QTMNP_MT_SessionPassword).text(); };
    EXPECT_TRUE (hub.connect ("Studio"));
    EXPECT_FALSE (hub.submitPassword ("early"));
    auto client = studio.accept();
    client.send (QTMNP_MT_SessionPasswordRequest, mask);
    EXPECT_EQ (heard.events.next(), "password Studio");
    EXPECT_TRUE (hub.submitPassword ("wrong"));
    EXPECT_EQ (password (client), "wrong");
    client.send (QTMNP_MT_SessionPasswordIncorrect);
    EXPECT_EQ (heard.events.next(), "wrong password Studio");
    EXPECT_EQ (hub.getClientPassword ("Studio"), "");

    EXPECT_TRUE (hub.submitPasswordTo (makeIdentity ("Studio"), "right"));
    EXPECT_EQ (password (client), "right");
    client.send (QTMNP_MT_SessionEstablished);
    EXPECT_EQ (heard.events.next(), "ports Studio");
    EXPECT_EQ (hub.getClientPassword ("Studio"), "right");
    client.close();

    // The next time it goes out by itself. The user can still give up.
    client = studio.accept();
    client.send (QTMNP_MT_SessionPasswordRequest, mask);
    EXPECT_EQ (password (client), "right");
    client.send (QTMNP_MT_SessionPasswordIncorrect);
    const auto findAlert = [] { return Tarv::Alerts::getInstance()->find ("NetMIDIEnterPassword"); };
    ASSERT_TRUE (waitFor ([&] { return findAlert().has_value(); }));
    EXPECT_EQ (findAlert()->buttons[1].label, "Cancel");
    Tarv::Alerts::getInstance()->buttonPressed ("NetMIDIEnterPassword", findAlert()->buttons[1].action);
    EXPECT_EQ (client.waitForEnd(), "user disconnected on client");
    EXPECT_TRUE (waitFor ([&] { return ! findAlert(); }));
}

// Both computers connect to each other, and each gives up its own connection for that of the other.
TEST_F (OutgoingConnections, thatMeetEndWithOneSession)
{
    studio.open();
    EXPECT_TRUE (hub.connect ("Studio"));
    auto outgoing = acceptFully (studio);

    hub.getServer().rememberClient ("Studio");
    auto incoming = knock ("Studio");
    EXPECT_EQ (outgoing.waitForEnd(), "double connection on client");
    EXPECT_TRUE (play ("Studio", fromHex ("90 3C 40"))); // The ports stayed.
    EXPECT_EQ (incoming.waitFor (QTMNP_MT_MIDI).payload, fromHex ("90 3C 40"));
    EXPECT_THAT (heard.events.take(), testing::Not (Contains (testing::HasSubstr ("disconnected"))));
    incoming.send (QTMNP_MT_Disconnect, toBytes ("double connection on client"));

    auto last = acceptFully (studio);
    EXPECT_TRUE (play ("Studio", fromHex ("80 3C 00")));
    EXPECT_EQ (last.waitFor (QTMNP_MT_MIDI).payload, fromHex ("80 3C 00"));
    EXPECT_EQ (hub.listConnections().size(), 1u);
}

// A peer whose client stands at our door is let in instead of being called.
TEST_F (OutgoingConnections, answerAPeerThatWaits)
{
    auto client = knock ("Studio");
    EXPECT_TRUE (waitFor ([&] { return hub.hasWaitingSession(); }));
    EXPECT_TRUE (hub.connect ("Studio"));
    EXPECT_EQ (client.waitFor (QTMNP_MT_SessionEstablished).type, QTMNP_MT_SessionEstablished);
}

} // namespace Tr
