#include "netmidi/mdns/MDNS.h"

#include "foundation/ErrorMessageCallback.h"
#include "foundation/net/BHostName.h"
#include "foundation/net/BNetWatcher.h"

#include <algorithm>
#include <atomic>

namespace Tr
{

using Tarv::BAutoLock;
using Tarv::BNetAddress;
using Tarv::BString;
using Service = MDNSServiceDescriptor;

namespace
{

std::atomic<MDNS*> existing{ nullptr };

} // namespace

MDNS::MDNS() = default;

MDNS::~MDNS() = default;

MDNS* MDNS::getExisting()
{
    return existing.load();
}

void MDNS::becomeInstance()
{
    existing.store (this);
}

void MDNS::shutDown()
{
    auto* self = this;
    existing.compare_exchange_strong (self, nullptr);
    for (auto* timer : { &maintenanceTimer, &notificationTimer, &forceDiscoveryTimer, &localChangeTimer })
        timer->stopAndWait();
}

void MDNS::addListener (Listener* listener)
{
    listeners.add (listener);
}

bool MDNS::removeListener (Listener* listener)
{
    if (! listeners.remove (listener))
        return false;
    const BAutoLock hold (startLock);
    if (! hasListeners())
        stop();
    return true;
}

bool MDNS::hasListeners() const
{
    return ! listeners.isEmpty();
}

void MDNS::onTimer (Tarv::BTimer* timer)
{
    if (timer == &notificationTimer)
        notify();
    else if (timer == &maintenanceTimer)
        maintain (Tarv::longMillisecondsSinceStart());
    else if (timer == &forceDiscoveryTimer && isDiscoveryEnabled())
        forceDiscovery();
    else if (timer == &localChangeTimer)
        publishLocalServices();
}

void MDNS::updateMaintenance()
{
    if (isStarted())
        maintenanceTimer.start();
    else
        maintenanceTimer.stop();
}

//--- Services of this computer

void MDNS::publishService (const Service& service)
{
    {
        const BAutoLock hold (localLock);
        auto index = findLocalServiceByName (service.name, service.serviceType);
        for (size_t i = 0; index < 0 && i < localServices.size(); ++i)
            if (localServices[i]->wantedName == service.name
                && localServices[i]->serviceType == service.serviceType
                && ! localServices[i]->has (Service::FlagRemoved))
                index = static_cast<int> (i);
        if (index < 0)
            index = findLocalService (service.port, service.serviceType);

        auto copy = std::make_unique<Service> (service);
        if (index < 0)
            localServices.push_back (std::move (copy));
        else
        {
            auto& known = localServices[static_cast<size_t> (index)];
            if (known->wantedName == service.name && ! known->has (Service::FlagRemoved))
            {
                copy->wantedName = service.name; // It keeps the name that it got.
                copy->name = known->name;
            }
            if (known->serviceType == copy->serviceType && known->name == copy->name)
                known = std::move (copy);
            else
            {
                known->markRemoved ("");
                known->flags &= ~Service::FlagWithdrawn; // for good
                localServices.push_back (std::move (copy));
            }
        }
    }
    localChangeTimer.start();
}

int MDNS::findLocalService (int port, const BString& serviceType) const
{
    for (size_t i = 0; port != 0 && i < localServices.size(); ++i)
        if (localServices[i]->port == port && localServices[i]->serviceType.equals (serviceType, true))
            return static_cast<int> (i);
    return -1;
}

void MDNS::unpublishService (int index)
{
    if (index < 0 || index >= static_cast<int> (localServices.size()))
        return;
    if (isStarted())
        localServices[static_cast<size_t> (index)]->markRemoved ("");
    else
        localServices.erase (localServices.begin() + index);
    localChangeTimer.start();
}

int MDNS::findLocalServiceByName (const BString& name, const BString& serviceType) const
{
    const auto type = serviceType.withoutSuffix (".").withoutSuffix (".local");
    for (size_t i = 0; i < localServices.size(); ++i)
        if (localServices[i]->serviceType.equals (type, true) && localServices[i]->name.equals (name, true))
            return static_cast<int> (i);
    return -1;
}

bool MDNS::isLocalService (const BString& instance) const
{
    // The type has two labels. A name may contain anything, also dots.
    const auto text = instance.withoutSuffix (".local");
    const auto protocol = text.lastIndexOf ("._");
    const auto type = text.substring (0, std::max (protocol, 0)).lastIndexOf ("._");
    const auto end = type > 0 ? type : text.indexOf (".");
    const BAutoLock hold (localLock);
    return findLocalServiceByName (text.substring (0, end), end < 0 ? BString() : text.substring (end + 1))
           >= 0;
}

//--- Services of others

void MDNS::startBrowsing (const BString& serviceType)
{
    {
        const BAutoLock hold (remoteLock);
        browsedTypes.list.addUnique (serviceType);
    }
    updateBrowsing();
}

void MDNS::stopBrowsing (const BString& serviceType)
{
    {
        const BAutoLock hold (remoteLock);
        browsedTypes.list.remove (serviceType);
    }
    updateBrowsing();

    const BAutoLock hold (remoteLock);
    for (auto& service : remoteServices)
        if (service->serviceType.equals (serviceType, true))
            service->markRemoved ("");
}

void MDNS::addRemoteService (std::unique_ptr<Service> service)
{
    remoteServices.push_back (std::move (service));
    notificationTimer.start();
}

int MDNS::findRemoteService (const BString& name, const BString& serviceType, const BString& hostName) const
{
    auto withoutHost = -1;
    for (size_t i = 0; i < remoteServices.size(); ++i)
    {
        const auto& service = *remoteServices[i];
        if (! service.name.equals (name, true) || ! service.serviceType.equals (serviceType, true))
            continue;
        if (hostName.isEmpty() || service.hostName.equals (hostName, true))
            return static_cast<int> (i);
        if (withoutHost < 0 && service.hostName.isEmpty())
            withoutHost = static_cast<int> (i);
    }
    return withoutHost;
}

// Listeners are called without a lock: they take their own, and other threads that hold those call us.
void MDNS::notify()
{
    std::vector<Notice> notices;
    {
        const BAutoLock hold (remoteLock);
        collectFound (notices);
        collectVanished (notices);
    }
    for (const auto& notice : notices)
        listeners.callNewestFirst ([&] (Listener& listener)
                                   { (listener.*notice.event) (*this, notice.service); });
}

void MDNS::collectFound (std::vector<Notice>& notices)
{
    for (auto place = remoteServices.rbegin(); place != remoteServices.rend(); ++place)
    {
        auto& service = **place;
        if (! service.isComplete())
        {
            if (service.has (Service::FlagAnnounced))
                service.markRemoved ("(incomplete)");
            continue;
        }
        const auto isAnnounced = service.has (Service::FlagAnnounced);
        if (service.has (Service::FlagNew) || ! isAnnounced)
        {
            removeDuplicatesOf (service);
            service.flags &= ~Service::FlagNew;
            if (isAnnounced)
                service.flags |= Service::FlagChanged;
            else
            {
                Tarv::logInfo ("mDNS: service discovered: %s", service.toString().c_str());
                service.flags = (service.flags | Service::FlagAnnounced) & ~Service::FlagChanged;
                notices.push_back ({ &Listener::serviceDiscovered, service });
            }
        }
        if (service.has (Service::FlagChanged))
        {
            service.flags &= ~Service::FlagChanged;
            notices.push_back ({ &Listener::serviceChanged, service });
        }
    }
}

// A service stays in the list for one more pass: its records may come back.
void MDNS::collectVanished (std::vector<Notice>& notices)
{
    for (auto i = remoteServices.size(); i-- > 0;)
    {
        auto& service = *remoteServices[i];
        if (! service.has (Service::FlagRemoved))
            continue;
        if (service.has (Service::FlagAnnounced))
        {
            Tarv::logInfo ("mDNS: service vanished: %s", service.toString().c_str());
            service.flags &= ~Service::FlagAnnounced;
            notices.push_back ({ &Listener::serviceVanished, service });
        }
        else
            remoteServices.erase (remoteServices.begin() + static_cast<std::ptrdiff_t> (i));
    }
}

// One endpoint that was renamed is one service. Several may share a host and port when each has an id.
void MDNS::removeDuplicatesOf (const Service& service)
{
    const auto id = service.txtValue ("ProductInstanceId");
    for (auto& other : remoteServices)
        if (other.get() != &service && other->serviceType == service.serviceType
            && other->port == service.port && other->hostName.equals (service.hostName, true)
            && (id.isEmpty() || other->txtValue ("ProductInstanceId") == id))
            other->markRemoved ("");
}

void MDNS::markHostServicesChanged (const BString& hostName)
{
    const BAutoLock hold (remoteLock);
    for (auto& service : remoteServices)
        if (service->hostName.equals (hostName, true))
            service->flags |= Service::FlagChanged;
    if (! remoteServices.empty())
        notificationTimer.start();
}

//--- Life times

void MDNS::maintain (int64_t now)
{
    expireAddresses (now);
    if (isDiscoveryEnabled())
        expireServices (now);
}

void MDNS::expireServices (int64_t now)
{
    const BAutoLock hold (remoteLock);
    for (auto place = remoteServices.rbegin(); place != remoteServices.rend(); ++place)
    {
        auto& service = **place;
        if (service.has (Service::FlagRemoved))
            continue;
        service.makeTtlInfo();
        if (service.isExpired (0, now))
            service.markRemoved ("(expired)");
        else if (service.isExpired (5000, now))
            forceDiscoveryTimer.start();
    }
}

} // namespace Tr
