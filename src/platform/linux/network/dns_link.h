#pragma once

#include "platform/linux/network/dns_packet.h"
#include "platform/local_services.h"

#include <compare>
#include <optional>

// What the parts of the multicast DNS engine share: the network as they see it, and their results.
namespace platform::dns
{

// Milliseconds of a clock that never goes back.
using Time = int64_t;

constexpr Time never = INT64_MAX;

// Questions are repeated at growing intervals, up to this one.
constexpr Time longestInterval = 60000;

// A record isn't sent to a whole link again within this time.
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
    std::vector<Address> published; // the addresses of this computer that are announced there

    // Whether another program uses the port exclusively. Then only questions are sent, and peers answer them
    // directly.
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
    std::optional<Endpoint> receiver; // none: all computers on the link
    std::vector<uint8_t> bytes;
};

// A service of this program.
struct Service
{
    Name name, host;
    uint16_t port = 0;
    std::vector<std::string> strings; // TXT
};

// The result of a request. A search fills only `services`, a look-up `addresses`, and an announcement `name`.
struct Result
{
    uint64_t request = 0;
    std::vector<LocalService> services;
    std::vector<LocalHostAddress> addresses;
    std::string name;
};

} // namespace platform::dns
