#include "foundation/net/BNetAddress.h"

#include "foundation/ErrorMessageCallback.h"
#include "platform/local_services.h"

#include <algorithm>
#include <cstring>
#include <mutex>

namespace Tarv
{

constinit const BNetAddress BNetAddress::anyIPv4{ sa_family_t{ AF_INET } };
constinit const BNetAddress BNetAddress::anyIPv6{ sa_family_t{ AF_INET6 } };

namespace
{

constexpr uint8_t loopbackIPv6[16] = { 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1 };
constexpr uint8_t mappedPrefix[12] = { 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF };
constexpr uint8_t linkLocalPrefix[8] = { 0xFE, 0x80, 0, 0, 0, 0, 0, 0 };

bool equalNames (const BString& a, const BString& b)
{
    return a.equals (b, true);
}

} // namespace

bool initNetwork()
{
    static std::once_flag once;
    bool result = true;
    std::call_once (once,
                    [&]
                    {
                        result = platform::startSockets();
                        if (! result)
                            debugPrintf (2, "Error initializing network system");
                    });
    return result;
}

int getLastSocketError()
{
    return errno;
}

//==============================================================================

BNetAddress::BNetAddress (uint32_t ipv4HostOrder, uint16_t port) : BNetAddress (sa_family_t{ AF_INET })
{
    storage.v4.sin_addr.s_addr = htonl (ipv4HostOrder);
    setPort (port);
}

BNetAddress::BNetAddress (const uint8_t bytes[16], uint16_t port) : BNetAddress (sa_family_t{ AF_INET6 })
{
    std::memcpy (&storage.v6.sin6_addr, bytes, 16);
    setPort (port);
}

BNetAddress::BNetAddress (const platform::LocalHostAddress& found, uint16_t port)
{
    if (found.length == 4)
    {
        storage.v4 = {};
        storage.v4.sin_family = AF_INET;
        std::memcpy (&storage.v4.sin_addr, found.bytes.data(), 4);
    }
    else
    {
        storage.v6 = {};
        storage.v6.sin6_family = AF_INET6;
        storage.v6.sin6_scope_id = found.scope;
        std::memcpy (&storage.v6.sin6_addr, found.bytes.data(), 16);
    }
    setPort (port);
}

BNetAddress::BNetAddress (const sockaddr* record)
{
    if (record->sa_family == AF_INET)
        std::memcpy (&storage.v4, record, sizeof storage.v4);
    else if (record->sa_family == AF_INET6)
        std::memcpy (&storage.v6, record, sizeof storage.v6);
}

BNetAddress::BNetAddress (const BNetAddress& other, uint16_t port) : BNetAddress (other)
{
    if (! isIP())
        storage = anyIPv4.storage;
    setPort (port);
}

BNetAddress BNetAddress::withPort (uint16_t newPort) const
{
    return BNetAddress (*this, newPort);
}

BNetAddress BNetAddress::makeLocalhost (uint16_t port)
{
    BNetAddress result (INADDR_LOOPBACK, port);
    result.name = "localhost";
    return result;
}

void BNetAddress::setPort (uint16_t newPort)
{
    if (isIPv4())
        storage.v4.sin_port = htons (newPort);
    else if (isIPv6())
        storage.v6.sin6_port = htons (newPort);
}

BNetAddress BNetAddress::toMappedIPv6() const
{
    if (isIPv6())
        return *this;

    uint8_t bytes[16];
    std::memcpy (bytes, mappedPrefix, sizeof mappedPrefix);
    const auto address = htonl (ipv4());
    std::memcpy (bytes + sizeof mappedPrefix, &address, 4);
    return { bytes, port() };
}

BNetAddress BNetAddress::fromMappedIPv6() const
{
    const auto* bytes = ipv6();
    if (bytes == nullptr || std::memcmp (bytes, mappedPrefix, sizeof mappedPrefix) != 0)
        return *this;

    uint32_t address;
    std::memcpy (&address, bytes + sizeof mappedPrefix, 4);
    return { ntohl (address), port() };
}

//==============================================================================

uint16_t BNetAddress::port() const
{
    return isIPv4() ? ntohs (storage.v4.sin_port) : isIPv6() ? ntohs (storage.v6.sin6_port) : 0;
}

uint32_t BNetAddress::ipv4() const
{
    return isIPv4() ? ntohl (storage.v4.sin_addr.s_addr) : 0;
}

const uint8_t* BNetAddress::ipv6() const
{
    return isIPv6() ? storage.v6.sin6_addr.s6_addr : nullptr;
}

uint32_t BNetAddress::interfaceScope() const
{
    return isIPv6() ? storage.v6.sin6_scope_id : 0;
}

bool BNetAddress::hasAddress() const
{
    const auto* bytes = ipv6();
    return ipv4() != 0
           || (bytes != nullptr && std::any_of (bytes, bytes + 16, [] (auto b) { return b != 0; }));
}

bool BNetAddress::isLoopback() const
{
    return ipv4() == INADDR_LOOPBACK || (isIPv6() && std::memcmp (ipv6(), loopbackIPv6, 16) == 0);
}

bool BNetAddress::isLinkLocal() const
{
    return ipv4() >> 16 == 0xA9FE || (isIPv6() && std::memcmp (ipv6(), linkLocalPrefix, 8) == 0);
}

//==============================================================================

BString BNetAddress::toNumericString() const
{
    char text[INET6_ADDRSTRLEN];
    if (! isIP())
        return {};
    const void* bytes = isIPv4() ? static_cast<const void*> (&storage.v4.sin_addr) : &storage.v6.sin6_addr;
    if (inet_ntop (family(), bytes, text, sizeof text) == nullptr)
        return {};
    return interfaceScope() == 0 ? BString (text) : BString::format ("%s%%%u", text, interfaceScope());
}

BString BNetAddress::toHostString() const
{
    if (name.isEmpty())
        return toNumericString();
    return hasAddress() ? name + "[" + toNumericString() + "]" : name;
}

BString BNetAddress::toIPString (int defaultPort) const
{
    if (port() == 0 || port() == defaultPort)
        return toNumericString();
    return BString::format (isIPv6() ? "[%s]:%d" : "%s:%d", toNumericString().c_str(), port());
}

BString BNetAddress::toStringWithPort() const
{
    if (port() == 0)
        return toHostString();
    return name.isEmpty() ? toIPString (0) : toHostString() + ":" + BString::fromInt (port());
}

BString BNetAddress::toDisplayString (int defaultPort) const
{
    if (port() == 0 || port() == defaultPort)
        return name.isEmpty() ? toNumericString() : name;
    return name.isEmpty() ? toIPString (0) : name + ":" + BString::fromInt (port());
}

//==============================================================================

bool BNetAddress::operator== (const BNetAddress& other) const
{
    return equalsWithDefaultPort (other, 0);
}

bool BNetAddress::equalsWithDefaultPort (const BNetAddress& other, int defaultPort) const
{
    if (! isIP())
        return ! other.isIP();
    const auto portOf = [&] (const BNetAddress& a) { return a.port() == 0 ? defaultPort : a.port(); };
    return portOf (*this) == portOf (other) && sameHost (other);
}

bool BNetAddress::sameHost (const BNetAddress& other) const
{
    if (isIP() && ! name.isEmpty() && ! (hasAddress() && other.hasAddress()))
        return equalNames (name, other.name);
    if (isIPv4())
        return other.isIPv4() && ipv4() == other.ipv4();
    if (isIPv6())
        return other.isIPv6() && std::memcmp (ipv6(), other.ipv6(), 16) == 0;
    return ! other.isIP() && equalNames (name, other.name);
}

bool BNetAddress::sameEndpoint (const BNetAddress& other) const
{
    if (isIP() && other.isIP())
    {
        if (port() != 0 && other.port() != 0 && port() != other.port())
            return false;
        if (hasAddress() && other.hasAddress())
            return sameHost (other);
    }
    return ! name.isEmpty() && equalNames (name, other.name);
}

int BNetAddress::comparePreference (const BNetAddress& other) const
{
    if (! isIP())
        return other.isIP() ? -1 : 0;
    if (! other.isIP())
        return 1;
    if (isLinkLocal() != other.isLinkLocal())
        return isLinkLocal() ? 1 : -1;
    if (family() != other.family())
        return isIPv4() ? -1 : 1;

    const int order = isIPv4() ? std::memcmp (&storage.v4.sin_addr, &other.storage.v4.sin_addr, 4)
                               : std::memcmp (ipv6(), other.ipv6(), 16);
    if (order != 0)
        return order < 0 ? -1 : 1;
    return port() == other.port() ? 0 : port() < other.port() ? -1 : 1;
}

} // namespace Tarv
