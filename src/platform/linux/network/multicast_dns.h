#pragma once

#include "platform/linux/network/dns_browser.h"
#include "platform/linux/network/dns_responder.h"

namespace platform
{

// The whole engine of multicast DNS without sockets, threads and a clock: packets and times come in,
// packets, results and the next due time go out. Its owner calls one operation at a time.
class MulticastDns
{
public:
    explicit MulticastDns (uint32_t randomSeed);

    // `own` are all addresses of this computer, also those that no link publishes.
    void setLinks (const std::vector<dns::Link>&, const std::vector<dns::Address>& own, dns::Time now);

    // Requests have numbers of their owner's choice, other than 0.
    dns::Browser& browser() { return browserPart; }

    dns::Responder& responder() { return responderPart; }

    // A packet that breaks the rules changes nothing.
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
