#include "foundation/ErrorMessageCallback.h"
#include "netmidi/mdns/MDNSRequests.h"

#include <algorithm>

namespace Tr
{

using Tarv::BAutoLock;
using Tarv::BNetAddress;
using Tarv::BString;
using Service = MDNSServiceDescriptor;

namespace
{

constexpr uint32_t shortestTtl = 5, ttlOfTexts = 1000;

BNetAddress toAddress (const DNS_RECORD& record)
{
    if (record.wType == DNS_TYPE_A)
        return { ntohl (record.ip4Address), 0 };
    sockaddr_in6 address{};
    address.sin6_family = AF_INET6;
    address.sin6_scope_id = record.ip6Address.scope;
    std::copy_n (record.ip6Address.bytes, 16, address.sin6_addr.s6_addr);
    return BNetAddress (reinterpret_cast<const sockaddr*> (&address));
}

} // namespace

BString withoutDomain (const char16_t* name)
{
    return name == nullptr ? BString() : BString (name).withoutSuffix (".local");
}

MDNS_Win::BrowseRequest::BrowseRequest (MDNS_Win& owner, const BString& type) :
    Request (owner),
    serviceType (type.withoutSuffix (".local")),
    queryName (serviceType + ".local")
{
}

void MDNS_Win::BrowseRequest::start()
{
    const auto error = startWith (
        [this] (void* context, DNS_SERVICE_CANCEL* handle)
        {
            const DNS_SERVICE_BROWSE_REQUEST request{ DNS_QUERY_REQUEST_VERSION1, 0, queryName.toWide(),
                                                      browseCallback, context };
            return DnsServiceBrowse (&request, handle);
        },
        DnsServiceBrowseCancel);
    if (error != 0 && ! failureReported)
        Tarv::logInfo ("mDNS(win) failed initializing discovery for service '%s' with error %lu",
                       serviceType.c_str(), static_cast<unsigned long> (error));
    failureReported = error != 0;
}

// What was being resolved for the type ends with it.
void MDNS_Win::BrowseRequest::cancel()
{
    auto handle = leave();
    DnsServiceBrowseCancel (&handle);

    std::vector<std::shared_ptr<ResolveRequest>> resolving;
    {
        const BAutoLock hold (mdns.requestLock);
        for (auto entry = mdns.resolveRequests.begin(); entry != mdns.resolveRequests.end();)
        {
            const auto isOurs = entry->first.endsWith ("." + serviceType);
            if (isOurs)
                resolving.push_back (entry->second);
            entry = isOurs ? mdns.resolveRequests.erase (entry) : std::next (entry);
        }
    }
    for (const auto& request : resolving)
        request->cancel();
}

void MDNS_Win::BrowseRequest::browseCallback (uint32_t status, void* context, DNS_RECORD* records)
{
    withMDNS (
        [&] (MDNS_Win& mdns)
        {
            const auto request =
                find (mdns, mdns.browseRequests, context, status == 0 ? State::done : State::failed);
            if (request == nullptr)
                return;
            if (status != 0)
            {
                Tarv::logInfo ("mDNS(win): browse failed for service '%s' with status %lu",
                               request->serviceType.c_str(), static_cast<unsigned long> (status));
                if (! mdns.retryDiscoveryTimer.isRunning())
                    mdns.retryDiscoveryTimer.start();
                return;
            }
            for (const auto* record = records; record != nullptr; record = record->pNext)
                request->onRecord (*record);
        });
    DnsFree (records, DnsFreeRecordList);
}

void MDNS_Win::BrowseRequest::onRecord (const DNS_RECORD& record)
{
    const auto owner = withoutDomain (record.pName);
    if (record.wType == DNS_TYPE_A || record.wType == DNS_TYPE_AAAA)
        return mdns.addHostAddress (owner, toAddress (record), record.dwTtl);

    // Anybody may send a record about anything: only services of the type count.
    const auto instance = record.wType == DNS_TYPE_PTR ? withoutDomain (record.pNameHost) : owner;
    if (! instance.endsWith ("." + serviceType, true) || mdns.isLocalService (instance))
        return;

    if (record.wType == DNS_TYPE_PTR)
        onPtrRecord (instance, record.dwTtl);
    if (record.wType == DNS_TYPE_SRV)
        onSrvRecord (owner, withoutDomain (record.pNameTarget), record.wPort, record.dwTtl);
    if (record.wType == DNS_TYPE_TXT)
    {
        Tarv::BStringList strings;
        for (uint32_t i = 0; i < record.dwStringCount; ++i)
            strings.list.add (BString (record.pStringArray[i]));
        onTxtRecord (owner, strings);
    }
}

// The service that the record tells about, made when it is new. Null after a goodbye. The caller holds
// remoteLock.
Service* MDNS_Win::BrowseRequest::updateService (int recordType, const BString& instance, uint32_t ttl,
                                                 const BString& host)
{
    const auto name = instance.substring (0, instance.length() - serviceType.length() - 1);
    auto index = mdns.findRemoteService (name, serviceType, host);
    if (index < 0)
    {
        if (ttl == 0)
            return nullptr;
        auto made = std::make_unique<Service>();
        made->name = name;
        made->serviceType = serviceType;
        made->hostName = host;
        made->flags = Service::FlagNew;
        index = static_cast<int> (mdns.remoteServices.size());
        mdns.addRemoteService (std::move (made));
    }

    auto& service = *mdns.remoteServices[static_cast<size_t> (index)];
    if (recordType == DNS_TYPE_TXT)
        return service.has (Service::FlagRemoved) ? nullptr : &service;
    if (ttl == 0)
    {
        service.markRemoved ("(browse)");
        return nullptr;
    }

    auto& ttlInfo = service.makeTtlInfo();
    ttlInfo.ttl = static_cast<int> (std::clamp<uint32_t> (ttl, shortestTtl, Service::longestTtl));
    if (service.has (Service::FlagRemoved))
    {
        service.flags = (service.flags & ~Service::FlagRemoved) | Service::FlagNew;
        Tarv::logInfo ("mDNS%s: re-added remote service '%s'", "(browse)", name.c_str());
        mdns.notificationTimer.start();
    }
    (recordType == DNS_TYPE_PTR ? ttlInfo.lastPtrTime : ttlInfo.lastSrvTime) =
        Tarv::longMillisecondsSinceStart();
    return &service;
}

void MDNS_Win::BrowseRequest::onPtrRecord (const BString& target, uint32_t ttl)
{
    {
        const BAutoLock hold (mdns.remoteLock);
        if (updateService (DNS_TYPE_PTR, target, ttl, "") == nullptr)
            return;
    }
    std::shared_ptr<ResolveRequest> resolving;
    {
        const BAutoLock hold (mdns.requestLock);
        if (number == 0) // cancelled meanwhile
            return;
        auto& known = mdns.resolveRequests[target];
        if (known == nullptr)
            known = std::make_shared<ResolveRequest> (mdns, target, serviceType);
        resolving = known;
    }
    resolving->start();
}

void MDNS_Win::BrowseRequest::onSrvRecord (const BString& owner, const BString& host, int port, uint32_t ttl)
{
    const BAutoLock hold (mdns.remoteLock);
    auto* service = updateService (DNS_TYPE_SRV, owner, ttl, host);
    if (service == nullptr)
        return;
    if (service->hostName != host || service->port != port)
    {
        service->hostName = host;
        service->port = port;
        service->flags |= Service::FlagChanged;
    }
    if (service->has (Service::FlagChanged))
    {
        mdns.notificationTimer.start();
        mdns.checkAddressesTimer.start();
    }
}

void MDNS_Win::BrowseRequest::onTxtRecord (const BString& owner, const Tarv::BStringList& strings)
{
    const BAutoLock hold (mdns.remoteLock);
    auto* service = updateService (DNS_TYPE_TXT, owner, ttlOfTexts, "");
    if (service != nullptr && service->setTxtRecords (strings))
        mdns.notificationTimer.start();
}

} // namespace Tr
