#include "foundation/ErrorMessageCallback.h"
#include "netmidi/mdns/MDNSRequests.h"

namespace Tr
{

using Tarv::BAutoLock;
using Tarv::BString;
using Service = MDNSServiceDescriptor;

MDNS_Win::RegisterRequest::~RegisterRequest()
{
    DnsServiceFreeInstance (request.instance);
}

Service MDNS_Win::RegisterRequest::getService() const
{
    const BAutoLock hold (mdns.requestLock);
    return service;
}

bool MDNS_Win::RegisterRequest::start()
{
    const auto registered = getService();
    std::vector<const char16_t*> keys, values;
    for (const auto& [key, value] : registered.txt)
    {
        keys.push_back (key.toWide());
        values.push_back (value.toWide());
    }
    const auto fullName = registered.fullName();
    auto* old = std::exchange (
        request.instance,
        DnsServiceConstructInstance (fullName.toWide(), registered.hostName.toWide(), nullptr, nullptr,
                                     static_cast<uint16_t> (registered.port), 0, 0,
                                     static_cast<uint32_t> (keys.size()), keys.data(), values.data()));
    const auto error = startWith (
        [this] (void* context, DNS_SERVICE_CANCEL* handle)
        {
            request.version = DNS_QUERY_REQUEST_VERSION1;
            request.callback = registerCallback;
            request.context = context;
            return DnsServiceRegister (&request, handle);
        },
        DnsServiceRegisterCancel);
    DnsServiceFreeInstance (old);
    isKnown |= error == 0;
    if (error != 0)
        Tarv::logInfo ("mDNS(win) failed advertizing service '%s' with error %lu", fullName.c_str(),
                       static_cast<unsigned long> (error));
    return error == 0;
}

void MDNS_Win::RegisterRequest::deregister()
{
    const auto fullName = getService().fullName();
    auto handle = leave();
    if (std::exchange (isKnown, false))
    {
        const auto error = DnsServiceDeRegister (&request);
        if (error != 0 && error != DNS_REQUEST_PENDING)
            Tarv::logInfo ("mDNS(win) deregistration failed for service '%s' with error %lu",
                           fullName.c_str(), static_cast<unsigned long> (error));
        DnsServiceRegisterCancel (&handle);
    }
    if (request.instance != nullptr)
    {
        DnsServiceFreeInstance (std::exchange (request.instance, nullptr));
        Tarv::logInfo ("mDNS(win): unregistered: %s", fullName.c_str());
    }
}

void MDNS_Win::RegisterRequest::registerCallback (uint32_t status, void* context,
                                                  DNS_SERVICE_INSTANCE* instance)
{
    withMDNS (
        [&] (MDNS_Win& mdns)
        {
            const auto request =
                find (mdns, mdns.registerRequests, context, status == 0 ? State::done : State::failed);
            if (request == nullptr)
                return;
            if (status == 0 && instance != nullptr)
                return request->onRegistered (*instance);

            Tarv::logInfo ("mDNS(win): failed advertizing service '%s' with status %lu",
                           request->getService().fullName().c_str(), static_cast<unsigned long> (status));
            if (! mdns.retryPublishTimer.isRunning())
                mdns.retryPublishTimer.start();
        });
    DnsServiceFreeInstance (instance);
}

void MDNS_Win::RegisterRequest::onRegistered (const DNS_SERVICE_INSTANCE& instance)
{
    const BString fullName (instance.instanceName);
    rename (fullName.withoutSuffix ("." + getService().serviceType + ".local"));
    mdns.setLocalHostName (withoutDomain (instance.pszHostName));
    Tarv::logInfo ("mDNS(win): advertizing service: %s", fullName.c_str());
}

// Another computer has the name. From now on the own service is known by its new one, and the other one's
// can be found: so far it looked like the own.
void MDNS_Win::RegisterRequest::rename (const BString& newName)
{
    const BAutoLock hold (mdns.localLock);
    const BAutoLock holdRequests (mdns.requestLock);
    const auto oldName = service.name;
    auto renamed = service;
    renamed.name = newName;
    const auto entry = mdns.registerRequests.find (service.fullName());
    if (newName == oldName || entry == mdns.registerRequests.end() || entry->second.get() != this
        || mdns.registerRequests.contains (renamed.fullName()))
        return;

    for (auto& local : mdns.localServices)
        if (local->name == oldName && local->serviceType == service.serviceType
            && ! local->has (Service::FlagRemoved))
        {
            if (local->wantedName.isEmpty())
                local->wantedName = oldName;
            local->name = newName;
        }
    service.name = newName;
    auto node = mdns.registerRequests.extract (entry);
    node.key() = service.fullName();
    mdns.registerRequests.insert (std::move (node));
    mdns.forceDiscoveryTimer.start();
}

} // namespace Tr
