#pragma once

#include "platform/linux/network/dns_link.h"
#include "platform/sockets.h"

namespace platform
{

// The sockets of multicast DNS: one for each network interface and address family. Call one function at a
// time, except for `read`.
class MulticastSockets
{
public:
    struct Member
    {
        Socket socket;
        dns::Link link;
        sockaddr_storage group{}, source{};
    };

    // Reads the interfaces again, opens sockets on new ones, and closes those of interfaces that are gone.
    void refresh();

    void close();

    const std::vector<Member>& members() const { return list; }

    std::vector<dns::Link> links() const;

    const std::vector<dns::Address>& ownAddresses() const { return own; }

    void send (const std::vector<dns::OutgoingPacket>&) const;

    // Reads the next packet. Returns its size, or -1 if there is none. Needs no lock.
    static ssize_t read (const Member&, std::vector<uint8_t>& bytes, dns::Endpoint& sender);

private:
    struct Interface;

    static bool listInterfaces (std::vector<Interface>& usable, std::vector<dns::Address>& own);
    std::optional<Member> open (const Interface&, int family, bool isDirect);

    std::vector<Member> list;
    std::vector<dns::Address> own;
    uint32_t lastLink = 0;
    int lastError = 0;
};

} // namespace platform
