#include "foundation/ErrorMessageCallback.h"
#include "netmidi/mdns/MDNSRequests.h"

#include <algorithm>

namespace Tr
{

using Tarv::BAutoLock;
using Tarv::BNetAddress;
using Tarv::BString;
using Service = MDNSServiceDescriptor;

MDNS_Win::ResolveRequest::ResolveRequest (MDNS_Win& owner, const BString& instance, const BString& type) :
    Request (owner),
    name (instance.substring (0, instance.length() - type.length() - 1)),
    serviceType (type),
    instanceName (instance.withoutSuffix (".local") + ".local")
{
}

void MDNS_Win::ResolveRequest::start()
{
    const auto error = startWith (
        [this] (void* context, DNS_SERVICE_CANCEL* handle)
        {
            const DNS_SERVICE_RESOLVE_REQUEST request{ DNS_QUERY_REQUEST_VERSION1, 0, instanceName.toWide(),
                                                       resolveCallback, context };
            return DnsServiceResolve (&request, handle);
        },
        DnsServiceResolveCancel);
    if (error != 0)
        Tarv::logInfo ("mDNS(win) failed resolving service '%s' with error %lu", instanceName.c_str(),
                       static_cast<unsigned long> (error));
}

void MDNS_Win::ResolveRequest::cancel()
{
    auto handle = leave();
    DnsServiceResolveCancel (&handle);
}

void MDNS_Win::ResolveRequest::resolveCallback (uint32_t status, void* context,
                                                DNS_SERVICE_INSTANCE* instance)
{
    withMDNS (
        [&] (MDNS_Win& mdns)
        {
            const auto request =
                find (mdns, mdns.resolveRequests, context, status == 0 ? State::done : State::failed);
            if (request != nullptr && status != 0)
                Tarv::logDebug ("mDNS(win): resolve failed for '%s' with status %lu",
                                request->instanceName.c_str(), static_cast<unsigned long> (status));
            else if (request != nullptr && instance != nullptr)
                request->onResolved (*instance);
        });
    DnsServiceFreeInstance (instance);
}

// Only fills gaps: what SRV and TXT records told is newer.
void MDNS_Win::ResolveRequest::onResolved (const DNS_SERVICE_INSTANCE& instance)
{
    const auto host = withoutDomain (instance.pszHostName);
    if (mdns.isLocalService (instanceName))
        return;

    const BAutoLock hold (mdns.remoteLock);
    const auto index = mdns.findRemoteService (name, serviceType, "");
    if (index < 0)
        return;
    auto& service = *mdns.remoteServices[static_cast<size_t> (index)];
    if (service.has (Service::FlagRemoved) || (service.ttlInfo && service.ttlInfo->ttl == 0))
        return;

    if (service.hostName.isEmpty() && ! host.isEmpty())
    {
        service.hostName = host;
        service.flags |= Service::FlagChanged;
    }
    else if (service.hostName != host)
        Tarv::logWarning (
            "mDNS(win): service '%s' service name allegedly changed from '%s' to '%s' (ignored)",
            name.c_str(), service.hostName.c_str(), host.c_str());

    if (service.port == 0 && instance.wPort != 0)
    {
        service.port = instance.wPort;
        service.flags |= Service::FlagChanged;
    }
    else if (service.port != instance.wPort)
        Tarv::logWarning ("mDNS(win): service '%s' port allegedly changed from %d to %d (ignored)",
                          name.c_str(), service.port, instance.wPort);

    Tarv::BMap<BString, BString> values;
    for (uint32_t i = 0; i < instance.dwPropertyCount; ++i)
        values[BString (instance.keys[i])] =
            instance.values[i] == nullptr ? BString() : BString (instance.values[i]);
    for (const auto& [key, value] : values)
    {
        const auto isMissing = ! service.txt.contains (key);
        auto& stored = service.txt[key];
        if (stored == value && ! isMissing)
            continue;
        if (! stored.isEmpty())
        {
            Tarv::logWarning ("mDNS(win): service '%s' TXT value for key '%s' allegedly changed from '%s' to "
                              "'%s' (ignored)",
                              name.c_str(), key.c_str(), stored.c_str(), value.c_str());
            continue;
        }
        stored = value;
        service.flags |= Service::FlagChanged;
    }

    if (instance.ip4Address != nullptr)
        mdns.addHostAddress (host, { ntohl (*instance.ip4Address), 0 }, Service::neverExpires);
    if (instance.ip6Address != nullptr)
    {
        sockaddr_in6 address{};
        address.sin6_family = AF_INET6;
        address.sin6_scope_id = instance.ip6Address->scope;
        std::copy_n (instance.ip6Address->bytes, 16, address.sin6_addr.s6_addr);
        mdns.addHostAddress (host, BNetAddress (reinterpret_cast<const sockaddr*> (&address)),
                             Service::neverExpires);
    }

    if (service.has (Service::FlagChanged))
    {
        if (service.port > 0)
            service.makeTtlInfo().lastSrvTime = Tarv::longMillisecondsSinceStart();
        mdns.notificationTimer.start();
    }
}

} // namespace Tr
