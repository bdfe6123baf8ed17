#include "platform/linux/network/multicast_dns.h"

#include <algorithm>
#include <utility>

namespace platform
{

MulticastDns::MulticastDns (uint32_t randomSeed) :
    random (randomSeed),
    responderPart (packets, results, random),
    browserPart (packets, results, random, responderPart)
{
}

void MulticastDns::setLinks (const std::vector<dns::Link>& newLinks, const std::vector<dns::Address>& own,
                             dns::Time now)
{
    links = newLinks;
    browserPart.setLinks (links, now);
    responderPart.setLinks (links, own, now);
}

void MulticastDns::receive (uint32_t linkId, const dns::Endpoint& sender, const uint8_t* bytes, size_t count,
                            dns::Time now)
{
    const auto link = std::find_if (links.begin(), links.end(),
                                    [&] (const dns::Link& known) { return known.id == linkId; });
    const auto packet = dns::read (bytes, count);
    if (link == links.end() || ! packet)
        return;

    // An answer counts only if it comes from the port of multicast DNS. A direct link accepts only answers.
    if (packet->isResponse ? sender.port != dns::multicastPort : link->isDirect)
        return;

    if (packet->isResponse)
        browserPart.receive (*packet, *link, sender.address, now);
    if (! link->isDirect)
        responderPart.receive (*packet, *link, sender, now);
}

void MulticastDns::advance (dns::Time now)
{
    browserPart.advance (now);
    responderPart.advance (now);
}

dns::Time MulticastDns::nextDue() const
{
    return std::min (browserPart.nextDue(), responderPart.nextDue());
}

std::vector<dns::OutgoingPacket> MulticastDns::takePackets()
{
    return std::exchange (packets, {});
}

std::vector<dns::Result> MulticastDns::takeResults()
{
    return std::exchange (results, {});
}

} // namespace platform
