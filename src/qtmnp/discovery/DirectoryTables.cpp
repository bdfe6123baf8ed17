#include "qtmnp/discovery/DirectoryTables.h"

#include "qtmnp/wire/MessageTypes.h"

#include <algorithm>
#include <cstdarg>

using qtmnp::SentTo;
using Tarv::BString;

namespace
{

constexpr uint8_t serverKind = 1;

// A directory sends a few datagrams in a minute. These bounds only count when somebody floods it.
constexpr int datagramsPerSecond = 100; // of one sender
constexpr int changesPerSecond = 100;
constexpr size_t senderPlaces = 1024;
constexpr size_t maxPeers = 1024;
constexpr int maxPeersOfHost = 16;

} // namespace

DirectoryTables::DirectoryTables (const BString& nameInLog, IsExpected isPeerExpected) :
    name (nameInLog),
    isExpected (std::move (isPeerExpected)),
    senders (senderPlaces)
{
}

void DirectoryTables::log (const char* pattern, ...)
{
    va_list arguments;
    va_start (arguments, pattern);
    work.log.push_back (BString::formatV (pattern, arguments));
    va_end (arguments);
}

// --- Datagrams ------------------------------------------------------------------------------------------

// What one sender sends above its budget costs nearly nothing, so that the others are still heard.
bool DirectoryTables::admits (double now, const Address& sender)
{
    const auto address = uint64_t{ sender.ipv4() } << 16 | sender.port();
    auto& place = senders[(address * 0x9E3779B97F4A7C15) >> 54];
    if (place.address != address)
        place = { address, {} };
    return place.budget.take (now, datagramsPerSecond);
}

void DirectoryTables::handleDatagram (double now, std::span<uint8_t> bytes, const Address& sender)
{
    if (! admits (now, sender))
        return;
    const auto packet = qtmnp::readPacket (bytes);
    if (packet.state != qtmnp::PacketState::complete)
        return;
    if (packet.type == QTMNP_MT_DirectoryQuery)
        return handleQuery (now, qtmnp::readDirectoryQuery (packet.payload), sender);
    if (! discovers
        || (packet.type != QTMNP_MT_DirectoryAnnounce && packet.type != QTMNP_MT_DirectoryWithdraw))
        return;
    if (const auto notice = qtmnp::readDirectoryNotice (packet.payload); notice)
        packet.type == QTMNP_MT_DirectoryAnnounce ? handleAnnouncement (now, *notice, sender)
                                                  : handleWithdrawal (now, *notice, sender);
}

void DirectoryTables::handleQuery (double now, SentTo sentTo, const Address& sender)
{
    auto* const domain = findDomainOf (now, sender, sentTo);
    if (domain == nullptr)
        return;

    domain->lastAsked = now;
    if (! domain->isHost())
    {
        // Everybody answers the peer's query, so ours can wait, and the answers can be checked.
        if (! domain->lastQuery || now - *domain->lastQuery < 7 * domain->interval)
            schedule (now, *domain);
        if (discovers && ! domain->nextCheck)
            domain->nextCheck = now + 2;
    }
    domain->owesAnswer = true;
}

void DirectoryTables::handleAnnouncement (double now, const qtmnp::DirectoryNotice& notice,
                                          const Address& sender)
{
    auto identity = notice.identity;
    identity.address = Address (sender, notice.identity.address.port());
    const bool isOwnEcho = notice.kind == serverKind
                           && std::any_of (own.begin(), own.end(),
                                           [&] (const Identity& mine)
                                           { return mine.name == identity.name && mine.id == identity.id; });
    if (findDomainOf (now, sender, notice.sentTo) == nullptr || isOwnEcho || identity.name.isEmpty()
        || identity.address.port() == 0)
        return;

    const auto key = keyOf (notice.kind, identity);
    auto known = peers.find (key);
    if (known == peers.end())
    {
        const bool mayEnter = isExpected (identity)
                                  ? arrivals.take (now, changesPerSecond) && makeRoomFor (sender)
                                  : hasRoomFor (sender) && changes.take (now, changesPerSecond);
        if (! mayEnter)
            return;
        known = peers.try_emplace (key).first;
        known->second.number = ++peersEver;
        log ("%s added remote identity \"%s\" at address %s ", name.c_str(), identity.name.c_str(),
             identity.address.toStringWithPort().c_str());
        log ("%s -> %s ", name.c_str(), identity.describe().c_str());
        work.peersChanged = true;
    }
    else if (isElsewhereToo (now, known->second, sender))
    {
        known->second.lastSeen = now;
        known->second.missed = 0;
        return;
    }
    else if (! (known->second.identity.address == identity.address))
    {
        if (! changes.take (now, changesPerSecond))
            return;
        log ("%s remote identity \"%s\" seen with new address: %s ", name.c_str(), identity.name.c_str(),
             identity.address.toStringWithPort().c_str());
        work.peersChanged = true;
    }
    auto& peer = known->second;
    peer.identity = std::move (identity);
    move (peer, sender);
    peer.lastSeen = peer.lastAtSource = now;
    peer.missed = 0;
}

// A computer with a cable and a wireless network is heard in both. It keeps its address while it answers
// there.
bool DirectoryTables::isElsewhereToo (double now, const Peer& peer, const Address& sender) const
{
    const auto isSender = [&] (const Address& source) { return source.sameHost (sender); };
    const auto home = std::find_if (domains.begin(), domains.end(),
                                    [&] (const Domain& domain) { return contains (domain, peer.source); });
    return std::any_of (peer.furtherSources.begin(), peer.furtherSources.end(), isSender)
           && home != domains.end() && now - peer.lastAtSource < 2 * home->interval;
}

// Who announces himself at a new address has moved there, unless he is heard at the old one again.
void DirectoryTables::move (Peer& peer, const Address& sender)
{
    constexpr size_t mostNetworks = 4;
    if (! peer.source.sameHost (sender))
    {
        std::erase_if (peer.furtherSources, [&] (const Address& other) { return other.sameHost (sender); });
        const bool isBack = peer.formerSource.hasAddress() && peer.formerSource.sameHost (sender);
        if (isBack && peer.furtherSources.size() < mostNetworks)
            peer.furtherSources.push_back (peer.source);
        peer.formerSource = isBack ? Address() : peer.source;
    }
    peer.source = sender;
}

// Only the host that announced an identity takes it back.
void DirectoryTables::handleWithdrawal (double now, const qtmnp::DirectoryNotice& notice,
                                        const Address& sender)
{
    const auto known = peers.find (keyOf (notice.kind, notice.identity));
    if (known == peers.end() || ! known->second.source.sameHost (sender)
        || ! changes.take (now, changesPerSecond))
        return;
    removePeer (known, "%s removed remote identity \"%s\" ");
}

DirectoryTables::EntryKey DirectoryTables::keyOf (int kind, const Identity& identity)
{
    return { kind, identity.name.lowerCase(), identity.id };
}

// --- Identities -----------------------------------------------------------------------------------------

bool DirectoryTables::hasRoomFor (const Address& sender) const
{
    return peers.size() < maxPeers
           && std::count_if (peers.begin(), peers.end(),
                             [&] (const auto& known) { return known.second.source.sameHost (sender); })
                  < maxPeersOfHost;
}

// Whoever came last and is not expected gives way.
bool DirectoryTables::makeRoomFor (const Address& sender)
{
    while (! hasRoomFor (sender))
    {
        const bool isFull = peers.size() >= maxPeers;
        auto newest = peers.end();
        for (auto known = peers.begin(); known != peers.end(); ++known)
            if ((isFull || known->second.source.sameHost (sender))
                && (newest == peers.end() || known->second.number > newest->second.number)
                && ! isExpected (known->second.identity))
                newest = known;
        if (newest == peers.end())
            return false;
        removePeer (newest, "%s removed remote identity \"%s\" for an expected one");
    }
    return true;
}

DirectoryTables::Peers::iterator DirectoryTables::removePeer (Peers::iterator leaving, const char* logPattern)
{
    log (logPattern, name.c_str(), leaving->second.identity.name.c_str());
    const auto source = leaving->second.source;
    const auto next = peers.erase (leaving);
    work.peersChanged = true;

    const auto* const host = findHost (source);
    if (host != nullptr && host->type == Domain::Type::automaticHost && ! hasPeersIn (*host))
        removeHostAt (static_cast<size_t> (host - domains.data()));
    return next;
}

bool DirectoryTables::hasPeerFrom (const Address& address) const
{
    return std::any_of (peers.begin(), peers.end(),
                        [&] (const auto& entry) {
                            return std::get<0> (entry.first) == serverKind
                                   && entry.second.source.sameEndpoint (address);
                        });
}

std::vector<Tr::NetMidiIdentity> DirectoryTables::getPeers() const
{
    std::vector<const Peer*> sorted;
    for (const auto& [key, peer] : peers)
        if (std::get<0> (key) == serverKind)
            sorted.push_back (&peer);
    std::sort (sorted.begin(), sorted.end(),
               [] (const Peer* a, const Peer* b) { return a->number < b->number; });

    std::vector<Identity> identities;
    for (const auto* peer : sorted)
        identities.push_back (peer->identity);
    return identities;
}

void DirectoryTables::setDiscovery (double now, bool on)
{
    if (std::exchange (discovers, on) == on)
        return;
    if (on)
        begin (now);
    else
    {
        peers.clear();
        work.peersChanged = true;
    }
}

void DirectoryTables::addLocalIdentity (const Identity& identity)
{
    if (identity.name.isEmpty())
        return log ("%s: refusing to add port with empty name to directory. ", name.c_str());

    const auto newPort = identity.address.port();
    const auto present = std::find_if (own.begin(), own.end(),
                                       [&] (const Identity& mine) { return mine.name == identity.name; });
    if (present != own.end())
    {
        const auto oldPort = present->address.port();
        if (oldPort == newPort)
            return;
        log ("%s: local identity \"%s\" changed port from %d to %d", name.c_str(), identity.name.c_str(),
             oldPort, newPort);
        removeLocalIdentity (identity.name);
    }

    own.push_back (identity);
    if (identity.address.hasAddress())
        log ("%s added local identity \"%s\" at %s", name.c_str(), identity.name.c_str(),
             identity.address.toStringWithPort().c_str());
    else
        log ("%s added local identity \"%s\" at UDP port %d", name.c_str(), identity.name.c_str(), newPort);
    log ("%s -> %s ", name.c_str(), identity.describe().c_str());
    tellAll (QTMNP_MT_DirectoryAnnounce, identity);
}

void DirectoryTables::removeLocalIdentity (const BString& leaving)
{
    const auto present =
        std::find_if (own.begin(), own.end(), [&] (const Identity& mine) { return mine.name == leaving; });
    if (present == own.end())
        return;
    tellAll (QTMNP_MT_DirectoryWithdraw, *present);
    log ("%s removed local identity \"%s\"", name.c_str(), present->name.c_str());
    own.erase (present);
}

// --- Sending --------------------------------------------------------------------------------------------

std::optional<Tarv::BNetAddress> DirectoryTables::getTarget (const Domain& domain) const
{
    // A datagram to 0.0.0.0 would reach this computer.
    if ((domain.isExcluded && ! domain.isHost()) || domain.address.ipv4() == 0)
        return {};
    return domain.isHost() && domain.address.port() != 0
               ? domain.address
               : domain.address.withPort (static_cast<uint16_t> (port));
}

void DirectoryTables::sendNotice (uint8_t type, const Identity& identity, const Domain& domain)
{
    const auto sentTo = domain.isHost() ? SentTo::host : SentTo::network;
    if (const auto target = getTarget (domain); target)
        work.datagrams.push_back (
            { *target, qtmnp::writeDirectoryNotice (type, { serverKind, sentTo, identity }) });
}

void DirectoryTables::announceOwn (const Domain& domain)
{
    for (const auto& identity : own)
        sendNotice (QTMNP_MT_DirectoryAnnounce, identity, domain);
}

void DirectoryTables::tellAll (uint8_t type, const Identity& identity)
{
    for (const auto& domain : domains)
        sendNotice (type, identity, domain);
}

void DirectoryTables::sendQuery (double now, Domain& domain)
{
    if (discovers
        && (! domain.lastQuery || ! domain.nextCheck
            || (*domain.lastQuery < *domain.nextCheck && *domain.nextCheck < now)))
        domain.nextCheck = now + 2;
    domain.lastQuery = now;
    schedule (now, domain);
    if (const auto target = getTarget (domain); target)
        work.datagrams.push_back (
            { *target, qtmnp::writeDirectoryQuery (domain.isHost() ? SentTo::host : SentTo::network) });
}

void DirectoryTables::greet (double now, Domain& domain)
{
    if (discovers)
        sendQuery (now, domain);
    else
        announceOwn (domain);
}

void DirectoryTables::begin (double now)
{
    for (auto& domain : domains)
        greet (now, domain);
}

void DirectoryTables::end()
{
    for (const auto& identity : own)
        tellAll (QTMNP_MT_DirectoryWithdraw, identity);
}
