#pragma once

#include "midi/ports/HeardMessages.h"
#include "midi/ports/MIDIDeviceRequester.h"
#include "netmidi/FakeNetFamily.h"
#include "transports/common/MemoryWire.h"

#include <memory>
#include <vector>

namespace Tr
{

// A host of this computer and the clients of others, on a wire in memory. The families are those of a
// protocol, the sessions of its clients can be killed.
template <typename Client, typename ClientFamily, typename HostFamily>
class SessionFixture : public NetFixture
{
protected:
    // Another computer knows the host, and has not called it yet.
    Client& begin (const std::shared_ptr<Client>& session, const NetMIDIDeviceIdentity& remote,
                   const NetMIDIDeviceIdentity& local)
    {
        const std::lock_guard hold (clients.lock);
        session->begin (remote, local);
        sessions.push_back (session);
        return *session;
    }

    // The program of that client was killed, and starts at the same address.
    Client& restart (Client& client)
    {
        client.kill();
        return begin (std::make_shared<Client> (clients, wire, client.address), client.getRemote(),
                      client.getLocal());
    }

    // The host lets everybody in.
    Client& connect (Client& client)
    {
        hosts.setAllowAllConnections (true);
        client.connect();
        wire.run (100);
        EXPECT_TRUE (client.isConnected());
        return client;
    }

    // A program wants to hear the peer.
    void openPort (NetMIDIDeviceBase& session)
    {
        manager.addFactory (&hosts);
        session.findPortAlias (true)->addRequester (&requester);
        EXPECT_TRUE (waitFor ([&] { return ! session.hasRequestedPort(); }));
    }

    // The session itself waits for him much longer.
    void endsNotesOfSilentPeer (Client& client, const NetMIDIDeviceBase& hostSession)
    {
        HeardMessages heard;
        client.play ({ 0x90, 60, 64 });
        wire.run (30000);
        EXPECT_THAT (heard.events.take(), testing::ElementsAre ("90 3C 40"));

        client.kill();
        wire.run (8000);
        EXPECT_THAT (heard.events.take(), testing::ElementsAre ("80 3C 40"));
        EXPECT_TRUE (hostSession.isConnected());
    }

    MemoryWire wire;
    ClientFamily clients{ wire };
    HostFamily hosts{ wire };
    std::vector<std::shared_ptr<Client>> sessions;

private:
    MIDIDeviceRequester requester;
};

} // namespace Tr
