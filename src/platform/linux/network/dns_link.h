#pragma once

#include "platform/linux/network/dns_packet.h"
#include "platform/local_services.h"

#include <compare>
#include <optional>

// What the parts of the multicast DNS engine share: the network as they see it, and what they hand out.
namespace platform::dns
{

// Milliseconds of a clock that never goes back.
using Time = int64_t;

constexpr Time never = INT64_MAX;

// What is asked for again and again is asked for ever more seldom, up to this.
constexpr Time longestInterval = 60000;

// Nobody tells a whole link the same thing again sooner.
constexpr Time repeatInterval = 1000;

constexpr uint16_t multicastPort = 5353;

struct Address
{
    uint8_t length = 0; // 4 or 16
    std::array<uint8_t, 16> bytes{};

    auto operator<=> (const Address&) const = default;
};

// One socket: a network interface in one address family.
struct Link
{
    uint32_t id = 0; // never used twice
    uint32_t interfaceNumber = 0;
    std::vector<Address> published; // what is announced there as this computer's addresses

    // Another program keeps the port to itself: only questions go out, and peers answer them directly.
    bool isDirect = false;
};

struct Endpoint
{
    Address address;
    uint16_t port = 0;
};

struct OutgoingPacket
{
    uint32_t link = 0;
    std::optional<Endpoint> receiver; // none: everybody on the link
    std::vector<uint8_t> bytes;
};

// A service of this program.
struct Service
{
    Name name, host;
    uint16_t port = 0;
    std::vector<std::string> strings; // TXT
};

// What a request brought: a search all services, a look-up the addresses, an announcement its name.
struct Result
{
    uint64_t request = 0;
    std::vector<LocalService> services;
    std::vector<LocalHostAddress> addresses;
    std::string name;
};

} // namespace platform::dns
