#include "platform/linux/network/dns_responder.h"

#include <algorithm>
#include <utility>

// The services and their announcements.

namespace platform::dns
{

Responder::Responder (std::vector<OutgoingPacket>& packetsToSend, std::vector<Result>& resultsToReport,
                      std::minstd_rand& randomNumbers) :
    packets (packetsToSend),
    results (resultsToReport),
    random (randomNumbers)
{
}

void Responder::setLinks (const std::vector<Link>& newLinks, const std::vector<Address>& own, Time now)
{
    std::erase_if (formerAddresses, [&] (const auto& former) { return former.second <= now; });
    for (const auto& address : ownAddresses)
        if (std::find (own.begin(), own.end(), address) == own.end())
            formerAddresses.emplace_back (address, now + 10000);
    ownAddresses = own;

    const auto old = std::exchange (links, {});
    std::copy_if (newLinks.begin(), newLinks.end(), std::back_inserter (links),
                  [] (const Link& link) { return ! link.isDirect; });
    const auto isGone = [&] (uint32_t id)
    { return std::none_of (links.begin(), links.end(), [&] (const Link& link) { return link.id == id; }); };
    std::erase_if (replies, [&] (const Reply& reply) { return isGone (reply.link); });
    std::erase_if (announcements, [&] (const Announcement& next) { return isGone (next.link); });
    std::erase_if (sent, [&] (const auto& entry) { return isGone (std::get<0> (entry.first)); });

    for (const auto& link : links)
    {
        const auto before =
            std::find_if (old.begin(), old.end(), [&] (const Link& known) { return known.id == link.id; });
        if (before == old.end())
        {
            for (const auto& [request, service] : services)
                announceOn (link, request, now);
        }
        else if (before->published != link.published)
        {
            std::erase_if (sent,
                           [&] (const auto& entry) {
                               return std::get<0> (entry.first) == link.id
                                      && std::get<1> (entry.first) >= Kind::address;
                           });
            announceOn (link, 0, now);
        }
    }
}

void Responder::announce (uint64_t request, const Service& service, Time now)
{
    auto& own = services[request];
    own.service = service;
    own.host = &hostFor (service.host, now);
    own.service.host = { own.host->claim.label, "local" };
    own.claim.wanted = own.claim.label = own.service.name[0] = shortened (service.name[0], longestLabel);
    if (own.host->claim.isSettled)
        own.claim.due = now;
}

void Responder::change (uint64_t request, const Service& service, Time now)
{
    const auto found = services.find (request);
    if (found == services.end())
        return;

    auto& own = found->second;
    rememberFormer (own, now);
    const auto name = own.service.name;
    own.service = service;
    own.service.name = name;
    own.host = &hostFor (service.host, now);
    own.service.host = { own.host->claim.label, "local" };
    forgetUnusedHosts();
    forgetSent ({ Kind::server, Kind::text }, request);
    if (! own.host->claim.isSettled)
        awaitHost (own, now);
    else if (own.isNameFree)
        settle (request, own, now);
    else if (own.claim.due == never)
        own.claim.due = now;
}

void Responder::withdraw (uint64_t request, Time now)
{
    const auto found = services.find (request);
    if (found == services.end())
        return;

    const auto& own = found->second;
    for (const auto& link : links)
    {
        Packet packet;
        packet.isResponse = true;
        for (const auto kind : { Kind::pointer, Kind::server, Kind::text })
            for (auto& record : recordsOf ({ kind, request }, link))
                packet.answers.emplace_back (std::move (record)).ttl = 0;
        if (! packet.answers.empty())
            packets.push_back ({ link.id, std::nullopt, write (packet) });
    }
    rememberFormer (own, now);
    services.erase (found);
    forgetUnusedHosts();
    forgetSent ({}, request);
    std::erase_if (announcements, [&] (const Announcement& next) { return next.request == request; });
}

//--- Announcements

void Responder::announceOn (const Link& link, uint64_t request, Time now)
{
    std::erase_if (announcements, [&] (const Announcement& next)
                   { return next.link == link.id && next.request == request; });
    announcements.push_back ({ link.id, request, now + repeatInterval });
    sendAnnouncement (link, request, now);
}

void Responder::sendAnnouncement (const Link& link, uint64_t request, Time now)
{
    std::vector<Answer> answers;
    if (request != 0)
        answers = { { Kind::pointer, request }, { Kind::server, request }, { Kind::text, request } };
    for (const auto& host : hosts)
        if (request == 0 || &host == services.at (request).host)
        {
            answers.emplace_back (Kind::address, speakerOf (&host));
            answers.emplace_back (Kind::address6, speakerOf (&host));
        }
    send (link, answers, false, now);
}

void Responder::advance (Time now)
{
    // Without a link no computer can be asked, so names wait.
    for (auto& host : hosts)
    {
        if (host.claim.due <= now && ! links.empty())
            ask (host, now);
        if (host.decision <= now)
            decideRivalry (host, now);
    }
    for (auto& [request, own] : services)
        if (own.claim.due <= now && ! links.empty())
            ask (request, own, now);

    for (const auto& link : links)
    {
        sendReplies (link, now);
        for (size_t i = 0; i < announcements.size();)
        {
            const auto next = announcements[i];
            if (next.link != link.id || next.due > now)
            {
                ++i;
                continue;
            }
            announcements.erase (announcements.begin() + static_cast<std::ptrdiff_t> (i));
            sendAnnouncement (link, next.request, now);
        }
    }
}

Time Responder::nextDue() const
{
    auto due = never;
    for (const auto& host : hosts)
        due = std::min ({ due, links.empty() ? never : host.claim.due, host.decision });
    for (const auto& [request, own] : services)
        due = std::min (due, links.empty() ? never : own.claim.due);
    for (const auto& reply : replies)
        due = std::min (due, reply.due);
    for (const auto& next : announcements)
        due = std::min (due, next.due);
    return due;
}

} // namespace platform::dns
