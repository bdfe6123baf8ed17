#include "platform/linux/dns_browser.h"

#include "platform/dnsapi.h"

#include <utility>

namespace platform::dns
{
namespace
{

constexpr size_t mostRecords = 2000, mostAsked = 32;
constexpr std::ptrdiff_t mostInstances = 200;
constexpr uint32_t timedOut = 1460;

// In seconds. Whoever fills the cache must not keep it full for years.
constexpr uint32_t longestLife = 4500;

constexpr Time browseQuestions[] = { 0, 1000, 3000 }, resolveEnd = 3000;

// A host that has just told its addresses repeats them only a second later.
constexpr Time repeatInterval = 1000, lookUpEnd = repeatInterval + 200;

bool isAddress (const Record& record)
{
    return record.type == DNS_TYPE_A || record.type == DNS_TYPE_AAAA;
}

bool isLinkLocal (const Record& record)
{
    const auto& address = record.address;
    return record.type == DNS_TYPE_A ? address[0] == 169 && address[1] == 254
                                     : address[0] == 0xFE && (address[1] & 0xC0) == 0x80;
}

bool isInstanceOf (const Name& name, const Name& type)
{
    return name.size() == type.size() + 1 && isBelow (name, type);
}

// The instance that a PTR, SRV or TXT record tells about.
const Name& instanceOf (const Record& record)
{
    return record.type == DNS_TYPE_PTR ? record.target : record.name;
}

bool isSameRecord (const Record& one, const Record& other)
{
    return one.type == other.type && isSame (one.name, other.name)
           && (one.type != DNS_TYPE_PTR || isSame (one.target, other.target))
           && (! isAddress (one) || one.address == other.address);
}

// PTR records first, then those of the instances, then addresses: each is understood from those before.
int orderOf (const Record& record)
{
    return record.type == DNS_TYPE_PTR ? 0 : isAddress (record) ? 2 : 1;
}

} // namespace

Browser::Browser (std::vector<OutgoingPacket>& packetsToSend, std::vector<Result>& resultsToReport,
                  std::minstd_rand& randomNumbers) :
    packets (packetsToSend),
    results (resultsToReport),
    random (randomNumbers)
{
}

//--- Questions

void Browser::setLinks (const std::vector<Link>& newLinks, Time now)
{
    links = newLinks;
    for (auto& [request, browse] : browses)
    {
        std::erase_if (browse.questions,
                       [&] (const Question& question)
                       {
                           return std::none_of (links.begin(), links.end(),
                                                [&] (const Link& link) { return link.id == question.link; });
                       });
        for (const auto& link : links)
        {
            const auto isNew = std::none_of (browse.questions.begin(), browse.questions.end(),
                                             [&] (const Question& known) { return known.link == link.id; });
            if (isNew && (browse.interfaceNumber == 0 || browse.interfaceNumber == link.interfaceNumber))
                browse.questions.push_back ({ link.id, 0, now + 20 + static_cast<Time> (random() % 101) });
        }
    }
}

void Browser::browse (uint64_t request, const Name& type, uint32_t interfaceNumber, Time now)
{
    browses[request] = { type, interfaceNumber, {} };
    setLinks (std::vector (links), now);
}

void Browser::resolve (uint64_t request, const Name& instance, uint32_t interfaceNumber, Time now)
{
    resolves[request] = { instance, interfaceNumber, now, 0, false };
}

void Browser::lookUp (uint64_t request, const Name& host, bool withIPv6, Time now)
{
    auto& lookUp = lookUps[request] = { host, withIPv6, now, now + lookUpEnd, {} };
    for (const auto& heard : cache)
        if (heard.time > now - repeatInterval && isSame (heard.record.name, host))
            addTo (lookUp, heard.record, now);
}

void Browser::cancel (uint64_t request)
{
    browses.erase (request);
    resolves.erase (request);
    lookUps.erase (request);
}

void Browser::askForInstances (Browse& browse, Question& question, Time now)
{
    const auto link = std::find_if (links.begin(), links.end(),
                                    [&] (const Link& candidate) { return candidate.id == question.link; });
    Packet packet;
    packet.questions.push_back ({ browse.type, DNS_TYPE_PTR });

    // The first question wants everybody's answer; later ones leave out what is known, as far as it fits.
    size_t room = 1200;
    for (const auto& heard : cache)
    {
        const auto left = heard.expires - now;
        const auto size = toText (heard.record.target).size() + 16;
        if (question.step == 0 || heard.record.type != DNS_TYPE_PTR
            || ! isSame (heard.record.name, browse.type) || heard.interfaceNumber != link->interfaceNumber
            || left < heard.record.ttl * 500ll || size > room)
            continue;
        packet.answers.push_back (heard.record);
        packet.answers.back().ttl = static_cast<uint32_t> (left / 1000);
        packet.answers.back().flush = false;
        room -= size;
    }
    ask (*link, std::move (packet));

    const auto wait =
        ++question.step < 3 ? browseQuestions[question.step] - browseQuestions[question.step - 1] : 0;
    question.due = question.step < 3 ? now + wait : never;
}

void Browser::ask (const Link& link, Packet packet)
{
    if (link.isDirect)
    {
        packet.id = static_cast<uint16_t> (1 + random() % 0xFFFF);
        if (asked.size() == mostAsked)
            asked.erase (asked.begin());
        asked.push_back ({ link.id, packet });
    }
    packets.push_back ({ link.id, std::nullopt, write (packet) });
}

void Browser::ask (uint32_t interfaceNumber, const Name& name, std::initializer_list<uint16_t> types)
{
    Packet packet;
    for (const auto type : types)
        packet.questions.push_back ({ name, type });
    for (const auto& link : links)
        if (interfaceNumber == 0 || interfaceNumber == link.interfaceNumber)
            ask (link, packet);
}

// Over a direct link anybody can send anything: an answer is what repeats our number and question.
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

//--- Answers

void Browser::receive (const Packet& packet, const Link& link, Time now)
{
    if (! isAnswer (packet, link))
        return;

    auto records = packet.answers;
    records.insert (records.end(), packet.additionals.begin(), packet.additionals.end());
    std::stable_sort (records.begin(), records.end(),
                      [] (const Record& one, const Record& other)
                      { return orderOf (one) < orderOf (other); });

    std::vector<Record> told;
    for (auto& record : records)
    {
        if (link.isDirect && record.ttl > 0 && record.ttl <= 10)
            record.ttl = 120; // what a direct answer says instead of the true time
        if (record.type == DNS_TYPE_AAAA && isLinkLocal (record))
            record.scope = link.interfaceNumber;
        if (isWanted (record) && remember (record, link, now))
            told.push_back (record);
    }
    for (const auto& record : told)
        if (isAddress (record) && record.flush && record.ttl > 0)
            replaceOtherAddresses (record, link, now);
    report (told, link.interfaceNumber);

    for (auto& [request, lookUp] : lookUps)
        for (const auto& record : told)
            if (record.ttl > 0 && isSame (record.name, lookUp.host))
                addTo (lookUp, record, now);
    advance (now);
}

void Browser::addTo (LookUp& lookUp, const Record& record, Time now)
{
    if (! isAddress (record) || (record.type == DNS_TYPE_AAAA && ! lookUp.withIPv6)
        || std::any_of (lookUp.found.begin(), lookUp.found.end(),
                        [&] (const Record& known) { return isSameRecord (known, record); }))
        return;

    // The addresses of the other family may come in a packet of their own.
    lookUp.found.push_back (record);
    lookUp.end = std::min (lookUp.end, now + (lookUp.withIPv6 ? 50 : 0));
}

bool Browser::isWanted (const Record& record) const
{
    const auto isKnown = [&] (auto&& matches)
    {
        return std::any_of (cache.begin(), cache.end(),
                            [&] (const Heard& heard) { return matches (heard.record); });
    };
    if (isAddress (record))
        return isKnown ([&] (const Record& known)
                        { return known.type == DNS_TYPE_SRV && isSame (known.target, record.name); })
               || std::any_of (lookUps.begin(), lookUps.end(),
                               [&] (const auto& entry) { return isSame (entry.second.host, record.name); });

    if (record.type == DNS_TYPE_PTR)
        return std::any_of (browses.begin(), browses.end(),
                            [&] (const auto& entry) { return belongsTo (record, entry.second.type); });

    // An instance is what a PTR record names.
    return isKnown (
               [&] (const Record& known)
               {
                   return isSameRecord (known, record)
                          || (known.type == DNS_TYPE_PTR && isSame (known.target, record.name));
               })
           || std::any_of (resolves.begin(), resolves.end(),
                           [&] (const auto& entry) { return isSame (entry.second.instance, record.name); });
}

bool Browser::isHostOf (const Name& host, const Name& type) const
{
    return std::any_of (cache.begin(), cache.end(),
                        [&] (const Heard& heard)
                        {
                            return heard.record.type == DNS_TYPE_SRV && isSame (heard.record.target, host)
                                   && isInstanceOf (heard.record.name, type);
                        });
}

bool Browser::belongsTo (const Record& record, const Name& type) const
{
    if (isAddress (record))
        return isHostOf (record.name, type);
    return isInstanceOf (instanceOf (record), type)
           && (record.type != DNS_TYPE_PTR || isSame (record.name, type));
}

// False when the record is one too many.
bool Browser::remember (const Record& record, const Link& link, Time now)
{
    const auto known = std::find_if (cache.begin(), cache.end(),
                                     [&] (const Heard& heard) {
                                         return heard.interfaceNumber == link.interfaceNumber
                                                && isSameRecord (heard.record, record);
                                     });
    if (record.ttl == 0)
    {
        if (known != cache.end())
            cache.erase (known);
        return true;
    }

    const Heard heard{ record, link.interfaceNumber, now, now + std::min (record.ttl, longestLife) * 1000ll };
    if (known != cache.end())
        *known = heard;
    else if (hasRoomFor (record, link, now))
        cache.push_back (heard);
    else
        return false;
    return true;
}

bool Browser::hasRoomFor (const Record& record, const Link& link, Time now)
{
    if (cache.size() >= mostRecords)
        std::erase_if (cache, [&] (const Heard& heard) { return heard.expires <= now; });
    if (cache.size() >= mostRecords)
        return false;
    if (record.type != DNS_TYPE_PTR)
        return true;

    const auto instances = std::count_if (cache.begin(), cache.end(),
                                          [&] (const Heard& heard)
                                          {
                                              return heard.record.type == DNS_TYPE_PTR && heard.expires > now
                                                     && heard.interfaceNumber == link.interfaceNumber
                                                     && isSame (heard.record.name, record.name);
                                          });
    return instances < mostInstances;
}

// The host has told all its addresses on this interface. Others go one second later, unless they are heard
// again: the host may send them in several packets.
void Browser::replaceOtherAddresses (const Record& record, const Link& link, Time now)
{
    for (auto& heard : cache)
        if (heard.record.type == record.type && heard.interfaceNumber == link.interfaceNumber
            && heard.time < now - 1000 && isSame (heard.record.name, record.name))
            heard.leaves = std::min (heard.leaves, now + 1000);
}

void Browser::reportLeavingAddresses (Time now)
{
    for (size_t i = 0; i < cache.size();)
    {
        if (cache[i].leaves > now)
        {
            ++i;
            continue;
        }
        auto gone = std::move (cache[i]);
        cache.erase (cache.begin() + static_cast<std::ptrdiff_t> (i));
        const auto isElsewhere =
            std::any_of (cache.begin(), cache.end(),
                         [&] (const Heard& heard) { return isSameRecord (heard.record, gone.record); });
        gone.record.ttl = 0;
        if (! isElsewhere)
            report ({ gone.record }, gone.interfaceNumber);
    }
}

void Browser::report (const std::vector<Record>& told, uint32_t interfaceNumber)
{
    for (const auto& [request, browse] : browses)
    {
        Result result{ request, 0, {}, {} };
        for (const auto& record : told)
            if (belongsTo (record, browse.type))
                result.records.push_back (record);
        if (! result.records.empty()
            && (browse.interfaceNumber == 0 || browse.interfaceNumber == interfaceNumber))
            results.push_back (std::move (result));
    }
}

//--- What is due

void Browser::advance (Time now)
{
    for (auto& [request, browse] : browses)
        for (auto& question : browse.questions)
            if (question.due <= now)
                askForInstances (browse, question, now);

    for (auto entry = resolves.begin(); entry != resolves.end();)
    {
        auto& [request, resolve] = *entry;
        Service service;
        service.name = resolve.instance;
        const auto isComplete = complete (service, resolve.interfaceNumber, now);
        if (isComplete || now >= resolve.started + resolveEnd)
        {
            results.push_back ({ request, service.host.empty() ? timedOut : 0, {}, std::move (service) });
            entry = resolves.erase (entry);
            continue;
        }

        const auto hasHost = ! service.host.empty();
        if (resolve.due() <= now || (hasHost && ! resolve.hasAskedForHost))
        {
            if (hasHost)
                ask (resolve.interfaceNumber, service.host, { DNS_TYPE_A, DNS_TYPE_AAAA });
            if (resolve.due() <= now)
            {
                if (! hasHost || find (service.name, DNS_TYPE_TXT, resolve.interfaceNumber, now) == nullptr)
                    ask (resolve.interfaceNumber, resolve.instance, { DNS_TYPE_SRV, DNS_TYPE_TXT });
                ++resolve.step;
            }
            resolve.hasAskedForHost = hasHost;
        }
        ++entry;
    }

    for (auto entry = lookUps.begin(); entry != lookUps.end();)
    {
        auto& [request, lookUp] = *entry;
        if (lookUp.end <= now)
        {
            results.push_back ({ request, 0, std::move (lookUp.found), {} });
            entry = lookUps.erase (entry);
            continue;
        }
        if (lookUp.nextQuestion <= now)
        {
            lookUp.nextQuestion = now + 400;
            if (lookUp.withIPv6)
                ask (0, lookUp.host, { DNS_TYPE_A, DNS_TYPE_AAAA });
            else
                ask (0, lookUp.host, { DNS_TYPE_A });
        }
        ++entry;
    }
    reportLeavingAddresses (now);
}

Time Browser::nextDue() const
{
    auto due = never;
    for (const auto& [request, browse] : browses)
        for (const auto& question : browse.questions)
            due = std::min (due, question.due);
    for (const auto& [request, resolve] : resolves)
        due = std::min (due, resolve.due());
    for (const auto& [request, lookUp] : lookUps)
        due = std::min ({ due, lookUp.nextQuestion, lookUp.end });
    for (const auto& heard : cache)
        due = std::min (due, heard.leaves);
    return due;
}

const Browser::Heard* Browser::find (const Name& name, uint16_t type, uint32_t interfaceNumber,
                                     Time now) const
{
    const Heard* best = nullptr;
    for (const auto& heard : cache)
        if (heard.record.type == type && heard.expires > now && isSame (heard.record.name, name)
            && (interfaceNumber == 0 || heard.interfaceNumber == interfaceNumber)
            && (best == nullptr || (isAddress (heard.record) && isLinkLocal (best->record))
                || (! isAddress (heard.record) && heard.time > best->time)))
            best = &heard;
    return best;
}

// Fills in what is known. True when nothing more needs to be asked.
bool Browser::complete (Service& service, uint32_t interfaceNumber, Time now) const
{
    const auto* server = find (service.name, DNS_TYPE_SRV, interfaceNumber, now);
    const auto* text = find (service.name, DNS_TYPE_TXT, interfaceNumber, now);
    if (text != nullptr)
        service.strings = text->record.strings;
    if (server == nullptr)
        return false;

    service.host = server->record.target;
    service.port = server->record.port;
    service.priority = server->record.priority;
    service.weight = server->record.weight;
    if (const auto* address = find (service.host, DNS_TYPE_A, interfaceNumber, now))
        service.address = address->record;
    if (const auto* address = find (service.host, DNS_TYPE_AAAA, interfaceNumber, now))
        service.address6 = address->record;
    return text != nullptr && (service.address || service.address6);
}

} // namespace platform::dns
