#pragma once

#include "transports/common/SessionFixture.h"
#include "transports/rtpmidi/RtpMidiClientFactory.h"
#include "transports/rtpmidi/RtpMidiHostDevice.h"
#include "transports/rtpmidi/RtpMidiHostFactory.h"

namespace Tr
{

using Bytes = std::vector<uint8_t>;

// A session on the wire in memory.
template <typename Base>
class WiredRtpSession : public Base
{
public:
    template <typename Family>
    WiredRtpSession (Family& family, MemoryWire& memoryWire, const Tarv::BNetAddress& ownAddress) :
        Base (family),
        wire (memoryWire),
        address (ownAddress)
    {
        wire.add (this->timers);
    }

    ~WiredRtpSession() override
    {
        this->shutDown();
        wire.remove (this->timers);
    }

    bool play (const Bytes& bytes)
    {
        return this->sendMIDI (MIDIMessage (bytes.data(), static_cast<int> (bytes.size())));
    }

protected:
    MemoryWire& wire;

public:
    const Tarv::BNetAddress address;
};

class WiredRtpClient : public WiredRtpSession<RtpMidiClientDevice>
{
public:
    using WiredRtpSession::WiredRtpSession;

    ~WiredRtpClient() override { shutDown(); }

    // Without a word to anybody.
    void kill()
    {
        wire.remove (timers);
        closeSockets();
        isKilled = true;
    }

protected:
    bool openSockets() override
    {
        for (const bool isData : { false, true })
            wire.attach (isData ? toDataPort (address) : address,
                         [this, isData] (MemoryWire::Bytes bytes, const Tarv::BNetAddress& from)
                         { receiveDatagram (bytes, from, isData); });
        return true;
    }

    void closeSockets() override
    {
        wire.attach (address, nullptr);
        wire.attach (toDataPort (address), nullptr);
    }

    bool sendDatagram (const Tarv::BNetAddress& to, std::span<const uint8_t> bytes, bool onDataPort) override
    {
        if (! isKilled)
            wire.send (onDataPort ? toDataPort (address) : address, onDataPort ? toDataPort (to) : to, bytes);
        return true;
    }

private:
    bool isKilled = false;
};

class WiredRtpHost : public RtpMidiHost
{
public:
    WiredRtpHost (RtpMidiHostFactory& ownFamily, MemoryWire& memoryWire, const Tarv::BNetAddress& ownAddress,
                  const char* hostName) :
        RtpMidiHost (ownFamily, hostName),
        wire (memoryWire),
        address (ownAddress)
    {
    }

    ~WiredRtpHost() override { detach(); }

    void detach()
    {
        wire.attach (address, nullptr);
        wire.attach (toDataPort (address), nullptr);
    }

protected:
    int openPorts() override
    {
        for (const bool isData : { false, true })
            wire.attach (isData ? toDataPort (address) : address,
                         [this, isData] (MemoryWire::Bytes bytes, const Tarv::BNetAddress& from)
                         { handleDatagram (bytes, from, isData); });
        return address.port();
    }

    bool sendDatagram (const Tarv::BNetAddress& to, std::span<const uint8_t> bytes, bool onDataPort) override
    {
        wire.send (onDataPort ? toDataPort (address) : address, onDataPort ? toDataPort (to) : to, bytes);
        return true;
    }

private:
    MemoryWire& wire;
    const Tarv::BNetAddress address;
};

// Families of their own, as on two computers: neither knows the other's. Nothing runs by itself.
template <typename Base>
class WiredRtpFamily : public Base
{
public:
    explicit WiredRtpFamily (MemoryWire& memoryWire) : wire (memoryWire) {}

    ~WiredRtpFamily() override
    {
        made.clear();
        this->shutDown();
    }

    bool isStarted() const override { return isRunning; }

    int64_t now() const override { return wire.now; }

    uint64_t clockUnits() const override { return static_cast<uint64_t> (wire.now) * 10; }

    std::shared_ptr<NetMIDIDeviceBase> createDevice() override
    {
        const Tarv::BNetAddress address (0x0A000001, static_cast<uint16_t> (6000 + 2 * count++));
        if constexpr (std::is_same_v<Base, RtpMidiClientFactory>)
            made.push_back (std::make_shared<WiredRtpClient> (*this, wire, address));
        else
            made.push_back (std::make_shared<WiredRtpSession<RtpMidiHostDevice>> (*this, wire, address));
        return made.back();
    }

    bool isRunning = true;

private:
    MemoryWire& wire;
    int count = 0;
    std::vector<std::shared_ptr<NetMIDIDeviceBase>> made; // None ends while the wire calls its timers.
};

class RtpMidiFixture : public SessionFixture<WiredRtpClient, WiredRtpFamily<RtpMidiClientFactory>,
                                             WiredRtpFamily<RtpMidiHostFactory>>
{
protected:
    using HostSession = WiredRtpSession<RtpMidiHostDevice>;

    RtpMidiFixture() { startHost(); }

    ~RtpMidiFixture() override
    {
        hosts.hosts.takeAll();
        host.reset();
        delete RtpMidiClientFactory::getExisting();
        delete RtpMidiHostFactory::getExisting();
        SessionTimers::isManual = false;
    }

    void startHost()
    {
        host = std::make_shared<WiredRtpHost> (hosts, wire, hostAddress, "Studio");
        hosts.hosts.add (host);
        host->start();
    }

    // The session of another computer with the host, not connected yet.
    WiredRtpClient& addClient (const char* name = "Laptop")
    {
        NetMIDIDeviceIdentity remote, local;
        remote.name = "Studio";
        remote.addresses.add (hostAddress);
        local.name = local.displayName = name;
        return begin (std::static_pointer_cast<WiredRtpClient> (clients.createDevice()), remote, local);
    }

    WiredRtpClient& connectClient() { return connect (addClient()); }

    std::vector<HostSession*> getHostSessions() const
    {
        std::vector<HostSession*> live;
        for (const auto& device : hosts.getDevices())
            live.push_back (static_cast<HostSession*> (device.get()));
        return live;
    }

    HostSession& getHostSession() const
    {
        if (getHostSessions().empty())
            throw std::runtime_error ("there is no session");
        return *getHostSessions().front();
    }

    const Tarv::BNetAddress hostAddress{ 0x0A000002, 5004 };
    std::shared_ptr<WiredRtpHost> host;
};

} // namespace Tr
