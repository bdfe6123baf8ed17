/*
 * Keeps a table of addresses per host name, filled by answers from the network and by this
 * computer's own network interfaces. Addresses of other hosts age by the time since they were last
 * seen, while local ones are marked with a ttl of 0 when they are gone. A regular pass removes
 * what has expired, marks the services of the affected hosts as changed and asks for a new lookup
 * before the remaining addresses run out. The table is guarded by addressLock.
 */
#include "foundation/net/BHostName.h"
#include "foundation/net/BNetWatcher.h"
#include "netmidi/mdns/MDNS.h"

#include <algorithm>

// The addresses of hosts, this computer among them.
namespace Tr
{

using Tarv::BAutoLock;
using Tarv::BNetAddress;
using Tarv::BString;
using Service = MDNSServiceDescriptor;

namespace
{

constexpr int64_t shortestLife = 5000, lookupMargin = 15000;

// Expired addresses go to the end, the others are ordered by preference. Equal ones keep their
// order.
void sort (std::vector<MDNS::HostAddress>& addresses, int64_t now)
{
    std::stable_sort (addresses.begin(), addresses.end(),
                      [now] (const MDNS::HostAddress& one, const MDNS::HostAddress& other)
                      {
                          const auto isGone = one.isExpired (now), isOtherGone = other.isExpired (now);
                          return isGone != isOtherGone ? isOtherGone
                                                       : one.address.comparePreference (other.address) < 0;
                      });
}

// Stored addresses have port 0, so callers must pass theirs with port 0 too.
auto find (std::vector<MDNS::HostAddress>& addresses, const BNetAddress& address)
{
    return std::find_if (addresses.begin(), addresses.end(),
                         [&] (const MDNS::HostAddress& known) { return known.address == address; });
}

} // namespace

// Times are in milliseconds, ttl is in seconds. An address with a ttl of 1 that was seen once, at
// 10000, has outlived its ttl at 11000, but stays until 15000 because of shortestLife.
bool MDNS::HostAddress::isExpired (int64_t now) const
{
    if (isLocal)
        return ttl == 0;
    return ttl != Service::neverExpires && firstSeen != 0 && now - lastSeen >= ttl * int64_t{ 1000 }
           && now - firstSeen >= shortestLife;
}

// True for the last 15 seconds of the ttl: with a ttl of 100, from 85 seconds after the address
// was last seen. With a ttl of 15 or less it is true at once.
bool MDNS::HostAddress::needsLookup (int64_t now) const
{
    return ! isLocal && firstSeen != 0 && ttl != Service::neverExpires
           && now - lastSeen >= ttl * int64_t{ 1000 } - lookupMargin;
}

void MDNS::getLocalAddresses (Tarv::BList<BNetAddress>& list)
{
    list.clear();
    auto* watcher = Tarv::BNetWatcher::getExisting();
    // During shutdown no watcher is created any more, and the list stays empty.
    if (watcher == nullptr && ! Tarv::AutoDelete::shutdownStarted())
        watcher = Tarv::BNetWatcher::getInstance();
    if (watcher == nullptr)
        return;
    watcher->getLocalAddresses (list, true, isIPv6Enabled(), false);
    std::stable_sort (list.begin(), list.end(),
                      [] (const BNetAddress& one, const BNetAddress& other)
                      { return one.comparePreference (other) < 0; });
}

bool MDNS::hasHostAddresses (const BString& hostName) const
{
    const BAutoLock hold (addressLock);
    const auto found = hostAddresses.find (hostName);
    // An entry may be empty, for example after setLocalHostName has removed the local addresses
    // from it.
    return found != hostAddresses.end() && ! found->second.empty();
}

void MDNS::getHostAddresses (const BString& hostName, Tarv::BList<BNetAddress>& list, int port,
                             bool withIPv6) const
{
    const BAutoLock hold (addressLock);
    const auto found = hostAddresses.find (hostName);
    if (found == hostAddresses.end())
    {
        list.clear();
        return;
    }
    for (const auto& [address, ttl, lastSeen, firstSeen, isLocal] : found->second)
        if (address.isIPv4() || withIPv6)
            list.add (address.withPort (static_cast<uint16_t> (port)));
}

void MDNS::addHostAddress (const BString& hostName, const BNetAddress& address, int64_t ttl)
{
    const auto now = Tarv::longMillisecondsSinceStart();
    {
        const BAutoLock hold (addressLock);
        const auto host = hostAddresses.find (hostName);
        // A ttl of 0 withdraws the address at once, without waiting for expireAddresses. The host
        // leaves the table with its last address.
        if (ttl <= 0)
        {
            if (host == hostAddresses.end())
                return;
            const auto known = find (host->second, address.withPort (0));
            if (known == host->second.end())
                return;
            host->second.erase (known);
            if (host->second.empty())
                hostAddresses.erase (host);
        }
        else
        {
            auto& addresses = hostAddresses[hostName];
            const auto known = find (addresses, address.withPort (0));
            if (known != addresses.end())
            {
                known->lastSeen = now;
                return;
            }
            const auto life =
                ttl == Service::neverExpires ? ttl : std::min<int64_t> (ttl, Service::longestTtl);
            addresses.push_back ({ address.withPort (0), static_cast<int> (life), now, now, false });
            sort (addresses, now);
        }
    }
    // Reached only if an address was added or removed. addressLock is free again by now:
    // checkServiceAddresses in MDNS_Win takes it while holding remoteLock, so code that might need
    // remoteLock must not run under it.
    markHostServicesChanged (hostName);
}

void MDNS::setLocalHostName (const BString& name)
{
    {
        const BAutoLock hold (addressLock);
        if (localHostName == name)
            return;

        // Under the old name there may be another computer.
        for (auto& [host, addresses] : hostAddresses)
            std::erase_if (addresses, [] (const HostAddress& address) { return address.isLocal; });
        localHostName = name;
    }
    updateLocalHostAddresses();
}

void MDNS::updateLocalHostAddresses()
{
    Tarv::BList<BNetAddress> own;
    getLocalAddresses (own);
    const auto systemName = Tarv::getLocalHostName();

    const auto now = Tarv::longMillisecondsSinceStart();
    const BAutoLock hold (addressLock);
    auto& addresses = hostAddresses[localHostName.isEmpty() ? systemName : localHostName];
    // First all addresses of this host are marked as gone, then the current ones are written again
    // with a ttl of 45. If A and B were known and only B is left, A keeps 0, is sorted behind B
    // and is removed by the next expireAddresses. The 45 doesn't count down, since isExpired only
    // compares a local ttl with 0.
    for (auto& known : addresses)
        known.ttl = 0;
    for (const auto& address : own)
    {
        const HostAddress local{ address.withPort (0), 45, now, now, true };
        const auto known = find (addresses, local.address);
        if (known == addresses.end())
            addresses.push_back (local);
        else
            *known = local;
    }
    sort (addresses, now);
}

void MDNS::expireAddresses (int64_t now)
{
    std::vector<BString> changedHosts;
    auto needsLookup = false;
    {
        const BAutoLock hold (addressLock);
        for (auto& [host, addresses] : hostAddresses)
        {
            // Local addresses that are gone leave without their host being listed as changed. The
            // local ones that remain have another ttl than 0, so the next step removes only
            // addresses of other computers.
            std::erase_if (addresses,
                           [] (const HostAddress& address) { return address.isLocal && address.ttl == 0; });
            if (std::erase_if (addresses,
                               [&] (const HostAddress& address) { return address.isExpired (now); })
                > 0)
                changedHosts.push_back (host);
            needsLookup |=
                std::any_of (addresses.begin(), addresses.end(),
                             [&] (const HostAddress& address) { return address.needsLookup (now); });
        }
        // A host that comes back is looked up like a new one.
        std::erase_if (hostAddresses, [] (const auto& host) { return host.second.empty(); });
    }
    // The host names were copied, so that this can run without addressLock.
    for (const auto& host : changedHosts)
        markHostServicesChanged (host);
    if (needsLookup)
        requestAddressLookup();
}

} // namespace Tr
