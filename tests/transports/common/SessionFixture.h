#pragma once

#include "midi/ports/HeardMessages.h"
#include "midi/ports/MIDIDeviceRequester.h"
#include "netmidi/FakeNetFamily.h"
#include "platform/lock.h"
#include "transports/common/MemoryWire.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace Tr
{

using Bytes = std::vector<uint8_t>;

// A session on the wire in memory.
template <typename Base>
class WiredSession : public Base
{
public:
    template <typename Family>
    WiredSession (Family& family, MemoryWire& memoryWire, const Tarv::BNetAddress& ownAddress) :
        Base (family),
        wire (memoryWire),
        address (ownAddress)
    {
        wire.add (this->timers);
        if constexpr (requires { this->dataTimers; })
            wire.add (this->dataTimers);
    }

    ~WiredSession() override
    {
        this->shutDown();
        stopTimers();
    }

    bool play (const Bytes& bytes)
    {
        return this->sendMIDI (MIDIMessage (bytes.data(), static_cast<int> (bytes.size())));
    }

protected:
    void stopTimers()
    {
        wire.remove (this->timers);
        if constexpr (requires { this->dataTimers; })
            wire.remove (this->dataTimers);
    }

    MemoryWire& wire;

public:
    const Tarv::BNetAddress address;
};

// Families of their own, as on two computers: neither knows the other's. Nothing runs by itself.
template <typename Base, typename Session, int portsOfSession>
class WiredFamily : public Base
{
public:
    explicit WiredFamily (MemoryWire& memoryWire) : wire (memoryWire) {}

    ~WiredFamily() override
    {
        made.clear();
        this->shutDown();
    }

    bool isStarted() const override { return isRunning; }

    int64_t now() const override { return wire.now; }

    std::shared_ptr<NetMIDIDeviceBase> createDevice() override
    {
        const auto port = static_cast<uint16_t> (6000 + portsOfSession * count++);
        return made.emplace_back (
            std::make_shared<Session> (*this, wire, Tarv::BNetAddress (0x0A000001, port)));
    }

    bool isRunning = true;

private:
    MemoryWire& wire;
    int count = 0;
    std::vector<std::shared_ptr<NetMIDIDeviceBase>> made; // None ends while the wire calls its timers.
};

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
        const Lock hold (session->lock);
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
