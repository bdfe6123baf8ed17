#pragma once

#include "platform/linux/network/dns_link.h"
#include "platform/sockets.h"

namespace platform
{

// The sockets of multicast DNS: one for each network interface and address family. Its owner calls one
// operation at a time, but for `read`.
class MulticastSockets
{
public:
    struct Member
    {
        Socket socket;
        dns::Link link;
        sockaddr_storage group{}, source{};
    };

    // Reads the interfaces again, opens sockets on new ones and closes those of interfaces that went.
    void refresh();

    void close();

    const std::vector<Member>& members() const { return list; }

    std::vector<dns::Link> links() const;

    const std::vector<dns::Address>& ownAddresses() const { return own; }

    void send (const std::vector<dns::OutgoingPacket>&) const;

    // The size of the next packet, or -1 when there is none. Needs no lock.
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
