/*
 * Runs service discovery and announcements through the DNS API of Windows. The wanted state is in
 * localServices and browsedTypes; publishLocalServices and updateBrowsing compare it with the maps
 * of requests, start what is missing and end what is no longer used. The requests are chosen under
 * the data locks, but the API is called after these are released, with only publishLock or
 * discoveryLock to keep such passes apart. Where several locks are needed, localLock or remoteLock
 * is taken before requestLock. Timers repeat what failed and look up host addresses, which may
 * block.
 */
#include "netmidi/mdns/MDNS_Win.h"

#include "foundation/ErrorMessageCallback.h"
#include "foundation/Singleton.h"
#include "foundation/net/BHostName.h"
#include "netmidi/mdns/MDNSRequests.h"

#include <algorithm>

namespace Tr
{

using Tarv::BAutoLock;
using Tarv::BString;
using Service = MDNSServiceDescriptor;

namespace
{

// Being constinit, it is ready before any dynamic initialisation, so getInstance may be called
// that early.
constinit Tarv::Singleton<MDNS_Win> theMdns{ "MDNS" };

// Callbacks of the API reach the object through this list, so that its destructor can wait for them.
Tarv::ListenerList<MDNS_Win>& openOnes()
{
    static auto& list = *new Tarv::ListenerList<MDNS_Win>(); // The API's thread may outlive static objects.
    return list;
}

// Name and type are not compared, because requests are stored by the full name. The sizes must be
// compared first: std::equal reads as many entries from the second list as the first one has.
bool isSameRegistration (const Service& one, const Service& other)
{
    return one.hostName == other.hostName && one.port == other.port && one.txt.size() == other.txt.size()
           && std::equal (one.txt.begin(), one.txt.end(), other.txt.begin(),
                          [] (const auto& a, const auto& b) { return a.key == b.key && a.value == b.value; });
}

} // namespace

void withMDNS (const std::function<void (MDNS_Win&)>& function)
{
    openOnes().callOldestFirst ([&] (MDNS_Win& mdns) { function (mdns); });
}

MDNS* MDNS::getInstance()
{
    auto* existing = getExisting();
    return existing != nullptr ? existing : theMdns.get();
}

MDNS_Win::MDNS_Win()
{
    notificationTimer.interval = 50;
    Tarv::getLocalHostName();
    openOnes().add (this);
    becomeInstance();
}

MDNS_Win::~MDNS_Win()
{
    theMdns.deleted (this);
    shutDown();
    stop();
    // After this, withMDNS no longer finds the object. The timers are waited for afterwards,
    // because a callback that was still running may have started one.
    openOnes().remove (this);
    for (auto* timer :
         { &restartDiscoveryTimer, &retryDiscoveryTimer, &retryPublishTimer, &checkAddressesTimer })
        timer->stopAndWait();
    while (! addressLookupTimer.stopAndWait())
        ;       // It waits up to a second for an answer from the network.
    shutDown(); // A callback may have started a timer again.
}

// startLock keeps start and stop apart, and a second start does nothing. started must be set
// before updateBrowsing, which returns at once without it.
void MDNS_Win::start()
{
    const BAutoLock order (startLock);
    if (started.exchange (true))
        return;

    Tarv::BNetWatcher::getInstance()->addListener (this);
    {
        const BAutoLock hold (localLock);
        for (auto& service : localServices)
            if (service->has (Service::FlagWithdrawn) || ! service->has (Service::FlagRemoved))
            {
                service->makeTtlInfo().ttl = 45;
                service->flags =
                    (service->flags & ~(Service::FlagRemoved | Service::FlagWithdrawn)) | Service::FlagNew;
            }
    }
    updateLocalHostAddresses();
    localChangeTimer.start();
    if (discoveryEnabled)
    {
        updateBrowsing();
        restartDiscoveryTimer.start();
    }
    updateMaintenance();
}

void MDNS_Win::stop()
{
    const BAutoLock order (startLock);
    // Cleared first, so that timers and other threads start nothing new while everything is taken
    // down. unpublishAll relies on it as well: without started, collectRegistrations keeps no
    // request in use.
    started = false;
    if (auto* watcher = Tarv::BNetWatcher::getExisting())
        watcher->removeListener (this);
    stopDiscovery();
    unpublishAll();
    updateMaintenance();
}

void MDNS_Win::setDiscoveryEnabled (bool on)
{
    if (discoveryEnabled.exchange (on) == on)
        return;
    if (! started || ! on)
        return stopDiscovery();
    updateBrowsing();
    restartDiscoveryTimer.start();
}

// collectRegistrations reads this flag. While it is off, services stay in the list with
// FlagWithheld and their requests are deregistered.
void MDNS_Win::setPublishingEnabled (bool on)
{
    if (publishingEnabled.exchange (on) != on)
        localChangeTimer.start();
}

void MDNS_Win::onTimer (Tarv::BTimer* timer)
{
    if (timer == &retryPublishTimer)
    {
        if (started)
            publishLocalServices();
        else
            retryPublishTimer.stop();
    }
    else if (timer == &retryDiscoveryTimer)
    {
        if (started && discoveryEnabled)
        {
            // updateBrowsing starts only requests that are new in the map, so a failed one would
            // stay as it is. Emptying the map first makes it create and start them all. The timer
            // is started last because stopDiscovery stops it.
            stopDiscovery();
            updateBrowsing();
            restartDiscoveryTimer.start();
        }
    }
    else if (timer == &checkAddressesTimer)
        checkServiceAddresses();
    else if (timer == &addressLookupTimer)
        lookUpHostAddresses();
    else if (timer == &restartDiscoveryTimer)
        forceDiscovery();
    else
        MDNS::onTimer (timer);
}

void MDNS_Win::addressesChanged (const Tarv::BList<Tarv::BNetAddress>&, const Tarv::BList<Tarv::BNetAddress>&)
{
    updateLocalHostAddresses();
}

//--- Registrations

void MDNS_Win::publishLocalServices()
{
    // Only one pass at a time may use the API structures in the requests. localLock is not held
    // during start, so the list may change meanwhile; after a failure the service is therefore
    // searched again by name and may be gone.
    const BAutoLock order (publishLock);
    std::vector<std::shared_ptr<RegisterRequest>> unused;
    auto failed = false;
    for (const auto& request : collectRegistrations (unused))
        if (! request->start())
        {
            failed = true;
            const BAutoLock hold (localLock);
            const auto service = request->getService();
            const auto index = findLocalServiceByName (service.name, service.serviceType);
            if (index >= 0)
                localServices[static_cast<size_t> (index)]->flags |= Service::FlagNew | Service::FlagChanged;
        }
    // Comes after the starts, so that a renamed service is handed to the API under its new name
    // before the old one is withdrawn.
    for (const auto& request : unused)
        request->deregister();

    // The retry timer runs until a pass has no failure. Failed requests keep that state, by which
    // collectRegistrations picks them again.
    if (! failed)
        retryPublishTimer.stop();
    else if (! retryPublishTimer.isRunning())
        retryPublishTimer.start();
}

// The requests that must be handed to the API now. Those that no service needs any more leave the map.
std::vector<std::shared_ptr<MDNS_Win::RegisterRequest>>
MDNS_Win::collectRegistrations (std::vector<std::shared_ptr<RegisterRequest>>& unused)
{
    const BAutoLock hold (localLock);
    const BAutoLock holdRequests (requestLock);
    for (auto& [fullName, request] : registerRequests)
        request->inUse = false;

    std::vector<std::shared_ptr<RegisterRequest>> toStart;
    // Goes backwards, so that erasing an entry doesn't shift those still to be visited.
    for (auto i = localServices.size(); i-- > 0;)
    {
        auto& service = *localServices[i];
        if (service.has (Service::FlagRemoved))
        {
            service.flags &= ~(Service::FlagNew | Service::FlagChanged);
            // Withdrawn services stay in the list, for start to bring them back.
            if (! service.has (Service::FlagWithdrawn))
                localServices.erase (localServices.begin() + static_cast<std::ptrdiff_t> (i));
            continue;
        }
        if (! started)
            continue;
        if (! publishingEnabled)
        {
            service.flags =
                (service.flags | Service::FlagWithheld) & ~(Service::FlagNew | Service::FlagChanged);
            continue;
        }

        // A missing entry is created as null and filled at once, since the loops over this map
        // don't check for null.
        auto& request = registerRequests[service.fullName()];
        const auto isNew = request == nullptr;
        if (isNew)
            request = std::make_shared<RegisterRequest> (*this);
        const auto isChanged = isNew || ! isSameRegistration (request->service, service);
        // If the port changes from 5004 to 5006 under the same full name, the request is kept,
        // gets the new data and becomes idle, so it is started again. An unchanged one that is
        // pending or done is left alone.
        if (isChanged)
        {
            request->service = service;
            request->state = Request::State::idle;
            request->number = 0; // An answer to the earlier start comes too late.
        }
        if (request->state == Request::State::idle || request->state == Request::State::failed)
            toStart.push_back (request);
        request->inUse = true;
        service.flags &= ~(Service::FlagWithheld | Service::FlagNew | Service::FlagChanged);
    }

    for (auto entry = registerRequests.begin(); entry != registerRequests.end();)
    {
        // The request is copied to the list before it leaves the map. This keeps it alive until
        // publishLocalServices has deregistered it without these locks.
        if (! entry->second->inUse)
            unused.push_back (entry->second);
        entry = entry->second->inUse ? std::next (entry) : registerRequests.erase (entry);
    }
    return toStart;
}

// The services return with the next start.
void MDNS_Win::unpublishAll()
{
    {
        const BAutoLock hold (localLock);
        // Services that were already removed don't get FlagWithdrawn, which is how start tells
        // them from those that are to return.
        for (auto& service : localServices)
            if (! service->has (Service::FlagRemoved))
            {
                service->markRemoved ("");
                service->flags |= Service::FlagWithdrawn;
            }
    }
    publishLocalServices();
}

//--- Discovery

void MDNS_Win::updateBrowsing()
{
    if (! started || ! discoveryEnabled)
        return;

    // Held until the requests are started and cancelled, so that forceDiscovery and stopDiscovery
    // can't step in between.
    const BAutoLock order (discoveryLock);
    std::vector<std::shared_ptr<BrowseRequest>> toStart, unused;
    {
        const BAutoLock hold (remoteLock);
        const BAutoLock holdRequests (requestLock);
        for (auto& [type, request] : browseRequests)
            request->inUse = false;
        for (const auto& type : browsedTypes.list)
        {
            auto& request = browseRequests[type];
            if (request == nullptr)
            {
                request = std::make_shared<BrowseRequest> (*this, type);
                toStart.push_back (request);
            }
            request->inUse = true;
        }
        for (auto entry = browseRequests.begin(); entry != browseRequests.end();)
        {
            if (! entry->second->inUse)
                unused.push_back (entry->second);
            entry = entry->second->inUse ? std::next (entry) : browseRequests.erase (entry);
        }
    }
    // remoteLock and requestLock are released by now. startWith takes requestLock itself.
    for (const auto& request : toStart)
        request->start();
    for (const auto& request : unused)
        request->cancel();
}

void MDNS_Win::forceDiscovery()
{
    const BAutoLock order (discoveryLock);
    if (! started || ! discoveryEnabled)
        return;
    // Works on a copy of the map, which keeps the requests alive while the API is called without
    // requestLock.
    const auto requests = [this]
    {
        const BAutoLock hold (requestLock);
        return browseRequests;
    }();
    for (const auto& [type, request] : requests)
    {
        // startWith ignores a request that is pending or done, so it must be cancelled before it
        // can start again.
        request->cancel();
        request->start();
    }
}

void MDNS_Win::stopDiscovery()
{
    restartDiscoveryTimer.stop();
    const BAutoLock order (discoveryLock);
    Requests<BrowseRequest> browsing;
    Requests<ResolveRequest> resolving;
    {
        // Once the maps are empty, a late callback finds no request and its results are ignored.
        // The swapped copies keep the requests alive until they are cancelled.
        const BAutoLock hold (requestLock);
        browsing.swap (browseRequests);
        resolving.swap (resolveRequests);
    }
    for (const auto& [type, request] : browsing)
        request->cancel();
    for (const auto& [instance, request] : resolving)
        request->cancel();
}

// Resolving a name may block, so it is left to the timer's callback instead of being done in the
// caller.
void MDNS_Win::requestAddressLookup()
{
    addressLookupTimer.start();
}

void MDNS_Win::checkServiceAddresses()
{
    // Finds only hosts without an address. For addresses about to expire, expireAddresses asks for
    // the lookup. hasHostAddresses takes addressLock, so that lock comes after remoteLock.
    const BAutoLock hold (remoteLock);
    if (std::any_of (remoteServices.begin(), remoteServices.end(),
                     [this] (const auto& service)
                     {
                         return ! service->has (Service::FlagRemoved) && ! service->hostName.isEmpty()
                                && ! hasHostAddresses (service->hostName);
                     }))
        addressLookupTimer.start();
}

void MDNS_Win::lookUpHostAddresses()
{
    // The names are collected first, each once, so that no lock is held while the network is
    // asked.
    Tarv::BList<BString> hosts;
    {
        const BAutoLock hold (remoteLock);
        for (const auto& service : remoteServices)
            if (! service->has (Service::FlagRemoved) && ! service->hostName.isEmpty())
                hosts.addUnique (service->hostName);
    }
    for (const auto& host : hosts)
    {
        // Checked again for each host, because every lookup may take long and the destructor waits
        // for this method.
        if (! started)
            break;
        {
            const BAutoLock hold (addressLock);
            const auto known = hostAddresses.find (host);
            const auto now = Tarv::longMillisecondsSinceStart();
            // A host without an entry is always looked up, a known one only if an address is about
            // to expire. An empty entry would be skipped, as none_of is true for it; that is why
            // expireAddresses removes such entries.
            if (known != hostAddresses.end()
                && std::none_of (known->second.begin(), known->second.end(),
                                 [&] (const HostAddress& address) { return address.needsLookup (now); }))
                continue;
        }
        Tarv::BList<Tarv::BNetAddress> addresses;
        Tarv::resolveHostAddresses (host + ".local", addresses, ipv6Enabled);
        // A new address gets a ttl of 100 seconds and is due for the next lookup after 85.
        // Addresses missing from the answer are not removed here, but run out.
        for (const auto& address : addresses)
            if (started)
                addHostAddress (host, address, 100);
    }
}

} // namespace Tr
