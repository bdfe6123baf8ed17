#pragma once

#include "foundation/net/BSocketUDP.h"

#include <atomic>
#include <cstdint>
#include <span>

namespace Tr
{

// A session has two ports: a control port, whose address names it, and the data port behind it.
inline Tarv::BNetAddress toDataPort (const Tarv::BNetAddress& address)
{
    return address.withPort (static_cast<uint16_t> (address.port() + 1));
}

inline Tarv::BNetAddress toControlPort (const Tarv::BNetAddress& address)
{
    return address.withPort (static_cast<uint16_t> (address.port() - 1));
}

constexpr uint16_t usualControlPort = 5004; // of a host, when it is free

// The sockets at two such ports of this computer. Any thread may use them.
class UdpPortPair
{
public:
    explicit UdpPortPair (Tarv::BSocketUDP::Listener&);

    // The ports that are stored under "LastPort." and this name, else the default ones, else any two; stores
    // what it got, since peers and firewalls may know it. Waits for the receive threads. False when there are
    // none to be had, or another thread is at it.
    bool open (const Tarv::BString& settingsSection, const Tarv::BString& name, int defaultPort,
               const Tarv::BString& socketName);

    // Nothing is told from then on.
    void close (bool wait);

    bool isOpen() const { return control.isOpen() && data.isOpen(); }

    int getControlPort() const { return control.getLocalAddress().port(); }

    int getStoredPort() const { return storedPort; } // that `open` tried first; 0 for none

    bool isDataSocket (const Tarv::BSocketUDP* socket) const { return socket == &data; }

    // To the peer with that control address.
    bool send (const Tarv::BNetAddress& to, std::span<const uint8_t> bytes, bool onDataPort);

private:
    bool openAt (int port);

    Tarv::BSocketUDP::Listener& listener;
    std::atomic<bool> isOpening{ false };
    std::atomic<int> storedPort{ 0 };
    Tarv::BSocketUDP control{ "UDP Socket" }, data{ "UDP Socket" };
};

} // namespace Tr
