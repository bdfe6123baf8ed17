#pragma once

#include "platform/linux/network/dns_browser.h"
#include "platform/linux/network/dns_responder.h"

namespace platform
{

// The whole engine of multicast DNS, without sockets, threads or a clock. Packets and times are passed to it.
// Packets, results and the next due time are taken from it. Call one function at a time.
class MulticastDns
{
public:
    explicit MulticastDns (uint32_t randomSeed);

    // `own` are all addresses of this computer, including those that no link publishes.
    void setLinks (const std::vector<dns::Link>&, const std::vector<dns::Address>& own, dns::Time now);

    // The caller chooses the numbers of requests. 0 isn't allowed.
    dns::Browser& browser() { return browserPart; }

    dns::Responder& responder() { return responderPart; }

    // Ignores packets that violate the format.
    void receive (uint32_t link, const dns::Endpoint& sender, const uint8_t* bytes, size_t count,
                  dns::Time now);

    // Does what is due.
    void advance (dns::Time now);
    dns::Time nextDue() const;

    std::vector<dns::OutgoingPacket> takePackets();
    std::vector<dns::Result> takeResults();

private:
    std::minstd_rand random;
    std::vector<dns::OutgoingPacket> packets;
    std::vector<dns::Result> results;
    std::vector<dns::Link> links;
    dns::Responder responderPart;
    dns::Browser browserPart;
};

} // namespace platform
