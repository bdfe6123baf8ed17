#include "platform/linux/network/dns_responder.h"

#include <algorithm>

// Finds names for the services and the host that no other computer on the network uses.
namespace platform::dns
{
namespace
{

constexpr int questionCount = 3;
constexpr Time questionInterval = 250, loserWaits = 1000, rememberedFor = 3000;

// In ms. What seems to be a rival may be this computer with a new address, because the links are read only
// every 5 s.
constexpr Time rivalryLasts = 6000;

// A device that claims every name must not keep this computer busy.
constexpr int manyConflicts = 15;
constexpr Time pauseAfterMany = 5000;

Record serverOf (const Service& service)
{
    Record record;
    record.name = service.name;
    record.type = typeSrv;
    record.target = service.host;
    record.port = service.port;
    return record;
}

Address addressOf (const Record& record)
{
    return { static_cast<uint8_t> (record.type == typeA ? 4 : 16), record.address };
}

// The records by which a computer claims a host name on this link.
std::vector<Record> claimOf (const Name& host, const Link& link)
{
    std::vector<Record> records;
    for (const auto& address : link.published)
    {
        auto& record = records.emplace_back();
        record.name = host;
        record.type = address.length == 4 ? typeA : typeAaaa;
        record.ttl = 120;
        record.address = address.bytes;
    }
    return records;
}

std::vector<std::pair<uint16_t, std::vector<uint8_t>>> sortedData (const std::vector<Record>& records)
{
    std::vector<std::pair<uint16_t, std::vector<uint8_t>>> data;
    for (const auto& record : records)
        data.emplace_back (record.type, dataOf (record));
    std::sort (data.begin(), data.end());
    return data;
}

// Splits "Hub (2)" into "Hub" and 2, so that the next name is "Hub (3)".
std::pair<std::string, int> splitNumber (const std::string& wanted)
{
    const auto bracket = wanted.rfind (" (");
    if (bracket == std::string::npos || bracket == 0 || ! wanted.ends_with (')'))
        return { wanted, 1 };
    const auto digits = wanted.substr (bracket + 2, wanted.size() - bracket - 3);
    const auto isNumber =
        ! digits.empty() && digits.size() < 7
        && std::all_of (digits.begin(), digits.end(), [] (char c) { return c >= '0' && c <= '9'; });
    return isNumber ? std::pair (wanted.substr (0, bracket), std::stoi (digits)) : std::pair (wanted, 1);
}

} // namespace

Responder::Host& Responder::hostFor (const Name& name, Time now)
{
    auto wanted = name.empty() ? std::string() : name[0];
    if (wanted.empty() || isSame ({ wanted }, { "localhost" }))
        wanted = "linux";
    wanted = shortened (wanted, longestLabel);
    for (auto& host : hosts)
        if (isSame ({ host.claim.wanted }, { wanted }))
            return host;

    auto& host = hosts.emplace_back();
    host.claim.wanted = host.claim.label = wanted;
    host.claim.due = now;
    return host;
}

void Responder::forgetUnusedHosts()
{
    hosts.remove_if (
        [&] (const Host& host)
        {
            return std::none_of (services.begin(), services.end(),
                                 [&] (const auto& entry) { return entry.second.host == &host; });
        });
}

void Responder::takeNextLabel (Claim& claim, bool isHost, Time now)
{
    auto [base, number] = isHost ? std::pair (claim.wanted, 1) : splitNumber (claim.wanted);
    claim.number = std::max (claim.number, number) + 1;

    const auto digits = std::to_string (claim.number);
    const auto end = isHost ? "-" + digits : " (" + digits + ")";
    claim.label = shortened (base, longestLabel - end.size()) + end;
    claim.questions = 0;
    claim.due = now;
    claim.isSettled = false;
}

// Asks whether another computer uses the name. The question contains the proposed records, so that two
// computers that ask at once notice each other.
void Responder::ask (Host& host, Time now)
{
    auto& claim = host.claim;
    if (claim.questions == questionCount)
    {
        claim.isSettled = true;
        claim.due = never;
        for (auto& [request, own] : services)
        {
            if (own.host != &host)
                continue;
            own.service.host = { claim.label, "local" };
            if (own.isNameFree)
                settle (request, own, now);
            else
                own.claim.due = now;
        }
        return;
    }

    for (const auto& link : links)
    {
        Packet packet;
        packet.questions.push_back ({ { claim.label, "local" }, typeAny });
        packet.authorities = claimOf (packet.questions[0].name, link);
        packets.push_back ({ link.id, std::nullopt, write (packet) });
    }
    ++claim.questions;
    claim.due = now + questionInterval;
}

void Responder::ask (uint64_t request, Own& own, Time now)
{
    auto& claim = own.claim;
    if (claim.questions == questionCount)
        return settle (request, own, now);

    own.service.name[0] = claim.label;
    Packet packet;
    packet.questions.push_back ({ own.service.name, typeAny });
    packet.authorities.push_back (serverOf (own.service));
    packet.authorities[0].ttl = 120;
    for (const auto& link : links)
        packets.push_back ({ link.id, std::nullopt, write (packet) });
    ++claim.questions;
    claim.due = now + questionInterval;
}

void Responder::settle (uint64_t request, Own& own, Time now)
{
    own.claim.isSettled = own.isNameFree = true;
    own.claim.due = never;
    for (const auto& link : links)
        announceOn (link, request, now);
    results.push_back ({ request, {}, {}, own.service.name[0] });
}

// Makes the service wait, unannounced, until its host has a name.
void Responder::awaitHost (Own& own, Time now)
{
    rememberFormer (own, now);
    own.claim.isSettled = false;
    own.claim.questions = 0;
    own.claim.due = never;
}

void Responder::hearNames (const Packet& response, const Link& link, Time now)
{
    for (const auto* records : { &response.answers, &response.additionals })
        for (const auto& record : *records)
        {
            if (record.ttl == 0)
                continue;
            if (record.type == typeSrv)
                for (auto& [request, own] : services)
                {
                    auto& claim = own.claim;
                    if ((! claim.isSettled && claim.questions == 0)
                        || ! isSame (record.name, own.service.name) || isOurs (record, own))
                        continue;
                    // The first owner keeps the name. So ask for the name again, to find out whether another
                    // computer owns it.
                    if (claim.isSettled)
                    {
                        rememberFormer (own, now);
                        own.isNameFree = claim.isSettled = false;
                        claim.questions = 0;
                        claim.due = now;
                    }
                    else
                        takeNextLabel (claim, false, now);
                    if (++own.conflicts >= manyConflicts)
                        claim.due = now + pauseAfterMany;
                }
            if (record.type == typeA || record.type == typeAaaa)
                for (auto& host : hosts)
                {
                    if ((! host.claim.isSettled && host.claim.questions == 0) || isOwnAddress (record)
                        || ! isSame (record.name, { host.claim.label, "local" }))
                        continue;
                    if (! host.claim.isSettled)
                        takeNextLabel (host.claim, true, now);
                    else if (host.rivals.size() < 100)
                    {
                        host.rivals.emplace_back (link.id, addressOf (record));
                        host.decision = std::min (host.decision, now + rivalryLasts);
                    }
                }
        }
}

// If two computers ask for a name at once, the one with the larger data gets it.
void Responder::hearClaims (const Packet& question, const Link& link, Time now)
{
    const auto compare = [&] (Claim& claim, const std::vector<Record>& ours, auto&& isOurOwn)
    {
        if (claim.isSettled || claim.questions == 0 || ours.empty())
            return;
        auto theirs = question.authorities;
        std::erase_if (theirs, [&] (const Record& record)
                       { return ! isSame (record.name, ours[0].name) || isOurOwn (record); });
        if (sortedData (theirs) > sortedData (ours))
        {
            // In two networks, two computers may each lose to the other. The random part keeps them from
            // asking at once again.
            claim.questions = 0;
            claim.due = now + loserWaits + static_cast<Time> (random() % 500);
        }
    };
    for (auto& entry : services)
        compare (entry.second.claim, { serverOf (entry.second.service) },
                 [&] (const Record& record)
                 { return record.type == typeSrv && isOurs (record, entry.second); });
    for (auto& host : hosts)
        compare (host.claim, claimOf ({ host.claim.label, "local" }, link),
                 [&] (const Record& record) { return isOwnAddress (record); });
}

// Two computers may get the same host name unnoticed, for example if packets are lost, or if a cable joins
// their networks later. Both receive each other's addresses on the links that they share, and no others. So
// only these addresses are compared, and both computers come to the same decision.
void Responder::decideRivalry (Host& host, Time now)
{
    std::vector<Address> ours, theirs;
    for (const auto& link : links)
    {
        if (link.published.empty())
            continue;
        const auto before = theirs.size();
        for (const auto& [place, rival] : host.rivals)
            if (place == link.id
                && std::find (ownAddresses.begin(), ownAddresses.end(), rival) == ownAddresses.end())
                theirs.push_back (rival);
        if (theirs.size() > before)
            ours.insert (ours.end(), link.published.begin(), link.published.end());
    }
    host.rivals.clear();
    host.decision = never;
    if (theirs.empty())
        return;

    // The computer with the highest address keeps the name. IPv4 addresses count more than IPv6 addresses.
    const auto highest = [] (const std::vector<Address>& list)
    {
        Address best;
        for (const auto& address : list)
            if (best.length == 0 || address.length < best.length
                || (address.length == best.length && address.bytes > best.bytes))
                best = address;
        return best;
    };
    const auto our = highest (ours), their = highest (theirs);
    const auto isTheirs = our.length != their.length ? our.length != 4 : their.bytes > our.bytes;
    if (isTheirs)
    {
        takeNextLabel (host.claim, true, now);
        for (auto& [request, own] : services)
            if (own.host == &host)
                awaitHost (own, now);
        return;
    }
    for (const auto& link : links)
        announceOn (link, 0, now);
}

void Responder::rememberFormer (const Own& own, Time now)
{
    std::erase_if (formers, [&] (const Former& former) { return former.until <= now; });
    formers.push_back ({ own.service.name, dataOf (serverOf (own.service)), now + rememberedFor });
}

bool Responder::isOurs (const Record& server, const Own& own) const
{
    return dataOf (server) == dataOf (serverOf (own.service)) || isFormer (server);
}

bool Responder::isFormer (const Record& server) const
{
    const auto data = dataOf (server);
    return std::any_of (formers.begin(), formers.end(),
                        [&] (const Former& former)
                        { return former.data == data && isSame (former.name, server.name); });
}

bool Responder::announces (const Name& instance) const
{
    return std::any_of (services.begin(), services.end(),
                        [&] (const auto& entry) {
                            return entry.second.isAnnounced() && isSame (entry.second.service.name, instance);
                        });
}

bool Responder::isOwn (const Record& server) const
{
    return isFormer (server)
           || std::any_of (services.begin(), services.end(),
                           [&] (const auto& entry) {
                               return isSame (entry.second.service.name, server.name)
                                      && isOurs (server, entry.second);
                           });
}

bool Responder::isOwnAddress (const Record& record) const
{
    const auto address = addressOf (record);
    return std::find (ownAddresses.begin(), ownAddresses.end(), address) != ownAddresses.end()
           || std::any_of (formerAddresses.begin(), formerAddresses.end(),
                           [&] (const auto& former) { return former.first == address; });
}

} // namespace platform::dns
