#pragma once

#include "foundation/BString.h"
#include "platform/sockets.h"

#include <cstdint>

namespace platform
{

struct LocalHostAddress;

}

namespace Tarv
{

template <typename T>
class BList;

// One end of a connection: an IPv4 or IPv6 address with a port and, where it is known, the host name that
// the address came from. A value; an unset one has neither address nor port, but may have a name.
class BNetAddress
{
public:
    // 0.0.0.0 and :: with port 0: sockets take them for "every address of this computer".
    static const BNetAddress anyIPv4;
    static const BNetAddress anyIPv6;

    constexpr BNetAddress() noexcept = default;
    BNetAddress (uint32_t ipv4HostOrder, uint16_t port);
    BNetAddress (const uint8_t ipv6[16], uint16_t port);
    BNetAddress (const platform::LocalHostAddress& found, uint16_t port);

    // From a record of the system; unset when its family is neither AF_INET nor AF_INET6.
    explicit BNetAddress (const sockaddr* record);

    // A copy with another port. An unset address becomes 0.0.0.0 and keeps its name.
    BNetAddress (const BNetAddress& other, uint16_t port);
    BNetAddress withPort (uint16_t port) const;

    // "192.168.1.20:5004", "[fe80::1%4]:5004", "fe80::1", "studio:5004", ":5004". Blanks don't count. A host
    // name is looked up, which may take seconds; an unknown one gives 0.0.0.0 with that name, so ask
    // hasAddress. The default port counts for an address that has none.
    explicit BNetAddress (const BString& text);
    BNetAddress (const BString& text, uint16_t defaultPort);

    static BNetAddress makeLocalhost (uint16_t port);

    // ::ffff:a.b.c.d, the form in which IPv6 sockets reach IPv4 peers, and the way back. Addresses that
    // are no such form, or need none, stay as they are.
    BNetAddress toMappedIPv6() const;
    BNetAddress fromMappedIPv6() const;

    // As supplied or looked up; empty when the address was given as a number.
    BString name;

    int family() const { return storage.any.sa_family; } // AF_INET, AF_INET6, or another when unset

    bool isIPv4() const { return family() == AF_INET; }

    bool isIPv6() const { return family() == AF_INET6; }

    bool isIP() const { return isIPv4() || isIPv6(); }

    bool hasAddress() const; // other than 0.0.0.0 and ::
    bool isLoopback() const;
    bool isLinkLocal() const;
    uint16_t port() const;
    uint32_t ipv4() const;           // in host order; 0 when it is none
    const uint8_t* ipv6() const;     // 16 bytes; null when it is none
    uint32_t interfaceScope() const; // of a link-local IPv6 address; else 0

    // For the system's calls.
    const sockaddr* record() const { return &storage.any; }

    socklen_t recordLength() const { return isIPv4() ? sizeof (sockaddr_in) : sizeof (sockaddr_in6); }

    BString toNumericString() const;                 // "fe80::1%4"; never a port; empty when unset
    BString toHostString() const;                    // "studio[192.168.1.20]"
    BString toIPString (int defaultPort) const;      // "192.168.1.20:5004"
    BString toStringWithPort() const;                // "studio[192.168.1.20]:5004"
    BString toDisplayString (int defaultPort) const; // "studio:5004", else as toIPString

    // The same address and port. All unset addresses are equal.
    bool operator== (const BNetAddress& other) const;

    // As above, but a port of 0 stands for the default port.
    bool equalsWithDefaultPort (const BNetAddress& other, int defaultPort) const;

    // The same address whatever the port and the scope; names decide when an address is missing.
    bool sameHost (const BNetAddress& other) const;

    // As sameHost, and the ports are equal or one of them is 0.
    bool sameEndpoint (const BNetAddress& other) const;

    // A total order, for the choice among the addresses of one peer: -1 when this one is to be preferred,
    // 1 when the other is. Link-local ones come last, IPv4 comes before IPv6.
    int comparePreference (const BNetAddress& other) const;

    // Looks the host up and takes its address and name. Without a result the old address stays, and the
    // name is taken all the same.
    void resolve (const BString& host);

protected:
    explicit constexpr BNetAddress (sa_family_t family) : storage{ .v6 = {} }
    {
        storage.v6.sin6_family = family;
    }

private:
    void setPort (uint16_t port);

    union Storage
    {
        sockaddr_in6 v6;
        sockaddr_in v4;
        sockaddr any;
    };

    Storage storage{ .v6 = {} };
};

// An address that starts as 0.0.0.0 with port 0.
class BMutableNetAddress : public BNetAddress
{
public:
    constexpr BMutableNetAddress() : BNetAddress (sa_family_t{ AF_INET }) {}

    BMutableNetAddress (const BNetAddress& other) : BNetAddress (other) {}
};

// The IPv4 addresses of a host, and its IPv6 ones on request, in the system's order; empty when the host
// is unknown. May take seconds. Nothing calls this yet.
void resolveHostAddresses (const BString& host, BList<BNetAddress>& out, bool includeIPv6);

// Makes the network usable; called by everything that touches it. False only when the first call fails.
bool initNetwork();

// The system's number of the last error on this thread: ECONNREFUSED, EHOSTUNREACH and so on.
int getLastSocketError();

} // namespace Tarv
