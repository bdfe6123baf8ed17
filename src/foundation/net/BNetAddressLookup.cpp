#include "foundation/BList.h"
#include "foundation/net/BNetAddress.h"
#include "platform/local_services.h"

#include <algorithm>
#include <vector>

namespace Tarv
{

namespace
{

// The system would ask the name servers of the internet for these names.
std::vector<BNetAddress> lookUpLocalName (const BString& host, bool withIPv6)
{
    std::vector<BNetAddress> found;
    for (const auto& address : platform::lookUpLocalHost (host.c_str(), withIPv6))
        found.emplace_back (address, uint16_t{ 0 });
    return found;
}

// In the system's order, without names and ports.
std::vector<BNetAddress> lookUp (const BString& host, bool withIPv6)
{
    if (host.isEmpty() || ! initNetwork())
        return {};

    const auto localName = host.withoutSuffix (".");
    if (localName.endsWith (".local", true))
        return lookUpLocalName (localName, withIPv6);

    addrinfo hints{};
    hints.ai_family = withIPv6 ? AF_UNSPEC : AF_INET;
    hints.ai_socktype = SOCK_DGRAM;
    hints.ai_protocol = IPPROTO_UDP;
    addrinfo* results = nullptr;
    if (getaddrinfo (host.c_str(), nullptr, &hints, &results) != 0)
        return {};

    std::vector<BNetAddress> found;
    for (auto* result = results; result != nullptr; result = result->ai_next)
        if (BNetAddress address (result->ai_addr); address.isIP())
            found.push_back (address);
    freeaddrinfo (results);
    return found;
}

} // namespace

void BNetAddress::resolve (const BString& host)
{
    const auto found = lookUp (host, true);
    if (! found.empty())
    {
        const auto lastIPv4 = std::find_if (found.rbegin(), found.rend(),
                                            [] (const auto& address) { return address.isIPv4(); });
        const auto oldPort = port();
        storage = (lastIPv4 == found.rend() ? found.back() : *lastIPv4).storage;
        setPort (oldPort);
    }
    name = toNumericString().equals (host, true) ? BString() : host;
}

BNetAddress::BNetAddress (const BString& text)
{
    BString host;
    for (const char* c = text.c_str(); *c != 0; ++c)
        if (static_cast<uint8_t> (*c) > 32)
            host += *c;

    unsigned number = 0;
    const int first = host.indexOf (":"), last = host.lastIndexOfChar (':');
    const bool hasPort = first == last ? first >= 0 : last >= 2 && host.c_str()[last - 1] == ']';
    if (hasPort)
    {
        number = host.substring (last + 1).toUnsigned();
        host = host.substring (0, last);
    }
    if (first != last && host.startsWith ("[") && host.endsWith ("]"))
        host = host.substring (1, host.length() - 2);

    resolve (host);
    *this = withPort (static_cast<uint16_t> (number));
}

BNetAddress::BNetAddress (const BString& text, uint16_t defaultPort) : BNetAddress (text)
{
    if (hasAddress() && port() == 0)
        setPort (defaultPort);
}

void resolveHostAddresses (const BString& host, BList<BNetAddress>& out, bool includeIPv6)
{
    out.clear();
    for (const auto& address : lookUp (host, includeIPv6))
        out.add (address);
}

} // namespace Tarv
