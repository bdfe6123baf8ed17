#include "platform/linux/network/dns_browser.h"

#include "platform/linux/network/dns_responder.h"

#include <algorithm>
#include <utility>

// Links, questions and look-ups. Answers, and what follows from them, are in dns_browser_services.cpp.
namespace platform::dns
{
namespace
{

constexpr size_t maxAsked = 32, roomInPacket = 1200;

// A host that has just sent its addresses repeats them only after repeatInterval.
constexpr Time lookUpEnd = repeatInterval + 200, otherFamilyWait = 50;

} // namespace

Browser::Browser (std::vector<OutgoingPacket>& packetsToSend, std::vector<Result>& resultsToReport,
                  std::minstd_rand& randomNumbers, const Responder& ownServices) :
    packets (packetsToSend),
    results (resultsToReport),
    random (randomNumbers),
    responder (ownServices)
{
}

void Browser::setLinks (const std::vector<Link>& newLinks, Time now)
{
    links = newLinks;
    for (auto& [request, search] : searches)
    {
        std::erase_if (search.questions,
                       [&] (const TypeQuestion& question)
                       {
                           return std::none_of (links.begin(), links.end(),
                                                [&] (const Link& link) { return link.id == question.link; });
                       });
        for (const auto& link : links)
            if (std::none_of (search.questions.begin(), search.questions.end(),
                              [&] (const TypeQuestion& known) { return known.link == link.id; }))
                search.questions.push_back ({ link.id, 0, now + 20 + static_cast<Time> (random() % 101) });
    }
}

void Browser::search (uint64_t request, const Name& type, Time now)
{
    searches[request].type = type;
    nextWalk = now; // another search may know the type already
    setLinks (std::vector (links), now);
}

void Browser::lookUp (uint64_t request, const Name& host, bool withIPv6, Time now)
{
    lookUps[request] = { host, withIPv6, false, now, now, now + lookUpEnd };
    expect (host, { typeA, typeAaaa });
}

void Browser::cancel (uint64_t request)
{
    searches.erase (request);
    lookUps.erase (request);
}

//--- Questions

void Browser::askForType (const Search& search, TypeQuestion& question, Time now)
{
    const auto link = std::find_if (links.begin(), links.end(),
                                    [&] (const Link& candidate) { return candidate.id == question.link; });
    Packet packet;
    packet.questions.push_back ({ search.type, typePtr });

    // The first question contains no known answers, so that all computers answer. Later ones contain the
    // known answers, as far as they fit, so that these aren't sent again.
    auto room = roomInPacket;
    for (const auto& heard : table[{ toKey (search.type), typePtr }])
    {
        const auto left = heard.expires - now;
        const auto size = toText (heard.record.target).size() + 16;
        if (question.step == 0 || heard.interfaceNumber != link->interfaceNumber
            || left < heard.record.ttl * 500ll || size > room)
            continue;
        packet.answers.push_back (heard.record);
        packet.answers.back().ttl = static_cast<uint32_t> (left / 1000);
        packet.answers.back().flush = false;
        room -= size;
    }
    ask (*link, std::move (packet));
    question.due = now + std::min<Time> (1000ll << std::min (question.step, 10), longestInterval);
    ++question.step;
}

void Browser::ask (const Link& link, Packet packet)
{
    if (link.isDirect)
    {
        packet.id = static_cast<uint16_t> (1 + random() % 0xFFFF);
        if (asked.size() == maxAsked)
            asked.erase (asked.begin());
        asked.push_back ({ link.id, packet });
    }
    packets.push_back ({ link.id, std::nullopt, write (packet) });
}

void Browser::ask (const std::vector<Question>& questions)
{
    for (auto next = questions.begin(); next != questions.end();)
    {
        Packet packet;
        for (size_t size = 0; next != questions.end() && size < roomInPacket; ++next)
        {
            packet.questions.push_back (*next);
            size += toText (next->name).size() + 6;
        }
        for (const auto& link : links)
            ask (link, packet);
    }
}

// Over a direct link, any computer can send any packet. So an answer counts only if it repeats the number and
// the question of a packet that was sent.
bool Browser::isAnswer (const Packet& packet, const Link& link) const
{
    if (! link.isDirect)
        return true;
    return std::any_of (asked.begin(), asked.end(),
                        [&] (const Asked& sent)
                        {
                            return sent.link == link.id && sent.packet.id == packet.id
                                   && ! packet.questions.empty()
                                   && packet.questions[0].type == sent.packet.questions[0].type
                                   && isSame (packet.questions[0].name, sent.packet.questions[0].name);
                        });
}

//--- Due work

void Browser::advance (Time now)
{
    for (auto& [request, search] : searches)
        for (auto& question : search.questions)
            if (question.due <= now)
                askForType (search, question, now);
    advanceLookUps (now);
    if (nextWalk <= now)
        walk (now);
}

void Browser::advanceLookUps (Time now)
{
    for (auto entry = lookUps.begin(); entry != lookUps.end();)
    {
        auto& [request, lookUp] = *entry;
        auto found = addressesOf (lookUp.host, lookUp.withIPv6, lookUp.started - repeatInterval);
        if (! found.empty() && ! std::exchange (lookUp.hasAnswer, true))
            lookUp.end = std::min (lookUp.end, now + (lookUp.withIPv6 ? otherFamilyWait : 0));
        if (lookUp.end <= now)
        {
            results.push_back ({ request, {}, std::move (found), {} });
            entry = lookUps.erase (entry);
            nextWalk = now;
            continue;
        }
        if (lookUp.nextQuestion <= now)
        {
            lookUp.nextQuestion = now + 400;
            std::vector<Question> questions{ { lookUp.host, typeA } };
            if (lookUp.withIPv6)
                questions.push_back ({ lookUp.host, typeAaaa });
            ask (questions);
        }
        ++entry;
    }
}

Time Browser::nextDue() const
{
    auto due = nextWalk;
    for (const auto& [request, search] : searches)
        for (const auto& question : search.questions)
            due = std::min (due, question.due);
    for (const auto& [request, lookUp] : lookUps)
        due = std::min ({ due, lookUp.nextQuestion, lookUp.end });
    return due;
}

} // namespace platform::dns
