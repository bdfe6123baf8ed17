/*
 * Compares each new list of found services with the ones already known and turns the differences
 * into notices. Incomplete services and old names are dropped from the list first. The known
 * services are brought up to date in the same pass and stay as the base for the next comparison,
 * while the notices pile up until they are taken.
 */
#include "netmidi/mdns/MDNSChanges.h"

#include <algorithm>
#include <utility>

namespace Tr
{

using platform::LocalService;

namespace
{

constexpr auto endpointKey = "UMPEndpointName", idKey = "ProductInstanceId";

bool isSameText (const std::string& one, const std::string& other)
{
    return Tarv::BString (one.c_str()).equals (other.c_str(), true);
}

std::string idOf (const LocalService& service)
{
    const auto found = service.texts.find (idKey);
    return found == service.texts.end() ? std::string() : found->second;
}

// A _midi2._udp service counts only with both keys in its TXT record. If a known one loses a key,
// update reports it as vanished.
bool isComplete (const LocalService& service)
{
    return service.type != "_midi2._udp"
           || (service.texts.contains (endpointKey) && service.texts.contains (idKey));
}

// Whether the later service is the earlier one with a new name. Several services may share a host and port if
// each has an id.
bool replaces (const LocalService& later, const LocalService& earlier)
{
    // On the same host and port, a later service with id A replaces an earlier one with id A, but
    // not one with id B. Without an id it replaces either.
    const auto id = idOf (later);
    return later.port == earlier.port && isSameText (later.host, earlier.host)
           && (id.empty() || id == idOf (earlier));
}

std::vector<LocalService> withoutOldNames (const std::vector<LocalService>& found)
{
    std::vector<LocalService> current;
    for (const auto& service : found)
        if (isComplete (service))
        {
            std::erase_if (current,
                           [&] (const LocalService& earlier) { return replaces (service, earlier); });
            current.push_back (service);
        }
    return current;
}

auto findIn (std::vector<LocalService>& list, const LocalService& service)
{
    return std::find_if (list.begin(), list.end(),
                         [&] (const LocalService& other)
                         { return other.type == service.type && isSameText (other.name, service.name); });
}

} // namespace

void MDNSChanges::update (const Tarv::BString& serviceType, const std::vector<LocalService>& found)
{
    auto current = withoutOldNames (found);
    for (const auto& service : current)
    {
        const auto old = findIn (known, service);
        if (old == known.end())
            notices.push_back ({ Event::discovered, MDNSServiceDescriptor (service) });
        else if (*old != service)
            notices.push_back ({ Event::changed, MDNSServiceDescriptor (service) });
        if (old != known.end())
            *old = service;
        else
            known.push_back (service);
    }
    // Runs after the loop above, so that a new name is reported before the old one vanishes. An
    // empty list makes all services of this type vanish.
    std::erase_if (known,
                   [&] (const LocalService& service)
                   {
                       if (service.type != serviceType.c_str() || findIn (current, service) != current.end())
                           return false;
                       notices.push_back ({ Event::vanished, MDNSServiceDescriptor (service) });
                       return true;
                   });
}

std::vector<MDNSChanges::Notice> MDNSChanges::take()
{
    return std::exchange (notices, {});
}

// Pending notices are dropped too, and nothing is reported as vanished.
void MDNSChanges::clear()
{
    known.clear();
    notices.clear();
}

} // namespace Tr
