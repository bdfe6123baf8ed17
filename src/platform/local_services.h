#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

// Announces and finds services on the local network (multicast DNS and DNS service discovery). Behind it
// stands a responder and browser of the program's own; it needs no daemon.
//
// All receivers run on the thread "mDNS", one at a time. That thread has to answer others within
// milliseconds, so a receiver only stores what it gets. The end of an object waits for its receiver when
// that is running on another thread: hold no lock then that the receiver takes.
namespace platform
{

// 4 bytes or 16, in network order.
struct LocalHostAddress
{
    int length = 0;
    std::array<uint8_t, 16> bytes{};
    uint32_t scope = 0; // the interface number of a link-local IPv6 address, else 0

    auto operator<=> (const LocalHostAddress&) const = default;
};

struct LocalService
{
    std::string name; // "Studio 1.5"
    std::string type; // "_midi2._udp"
    std::string host; // "studio", without ".local"
    uint16_t port = 0;
    std::map<std::string, std::string> texts;
    std::vector<LocalHostAddress> addresses; // of a service that was found: IPv4 first

    bool operator== (const LocalService&) const = default;
};

// Finds the services of one type for as long as it lives.
class ServiceSearch
{
public:
    // All services that can be used now, but for those of this program; the latest one stands last.
    using Receiver = std::function<void (const std::vector<LocalService>&)>;

    // Calls the receiver after each change.
    ServiceSearch (const std::string& type, const Receiver&);
    ~ServiceSearch();

    ServiceSearch (const ServiceSearch&) = delete;
    ServiceSearch& operator= (const ServiceSearch&) = delete;

private:
    const uint64_t request;
};

// Announces a service for as long as it lives, and says goodbye for it in the end.
class AnnouncedService
{
public:
    // The name under which the service is known: another computer may have its own name already, which
    // makes it "Name (2)". Called each time that it is announced anew.
    using Receiver = std::function<void (const std::string& name)>;

    // Too long names are cut. While another program keeps the port of multicast DNS to itself, it waits.
    AnnouncedService (const LocalService&, const Receiver&);
    ~AnnouncedService();

    AnnouncedService (const AnnouncedService&) = delete;
    AnnouncedService& operator= (const AnnouncedService&) = delete;

    // Another host, port or texts. The name stays.
    void change (const LocalService&);

private:
    const uint64_t request;
};

// The addresses of a name that ends in ".local", IPv4 first. None when nobody has answered after about 1 s,
// and on the thread "mDNS", which it would have to wait for.
std::vector<LocalHostAddress> lookUpLocalHost (const std::string& name, bool withIPv6);

} // namespace platform
