#pragma once

#include "foundation/AutoDelete.h"
#include "foundation/BCriticalSection.h"
#include "foundation/BTimer.h"
#include "foundation/ListenerList.h"
#include "foundation/net/BNetAddress.h"
#include "netmidi/mdns/MDNSServiceDescriptor.h"

#include <map>
#include <memory>
#include <vector>

namespace Tr
{

// Announces services of this computer and finds those of others. This class keeps what is known and
// decides what counts as complete, changed or gone; MDNS_Win talks to the network.
//
// Any thread may call it. Changes are gathered for some milliseconds; listeners are then called on the
// default timer thread, without a lock.
class MDNS : public Tarv::BTimer::Listener, public Tarv::AutoDelete
{
public:
    // Hears of the services of all types. The descriptor is a copy that lasts for the call.
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void serviceDiscovered (MDNS&, const MDNSServiceDescriptor&) {}

        virtual void serviceChanged (MDNS&, const MDNSServiceDescriptor&) {}

        virtual void serviceVanished (MDNS&, const MDNSServiceDescriptor&) {}

        // Nothing calls these two yet.
        virtual void localServiceNameChanged (MDNS&, const MDNSServiceDescriptor&, Tarv::BString& /*name*/) {}

        virtual void discoveryRoundFinished() {}
    };

    struct HostAddress
    {
        Tarv::BNetAddress address; // port 0
        int ttl = 0;               // seconds
        int64_t lastSeen = 0, firstSeen = 0;
        bool isLocal = false;

        bool isExpired (int64_t now) const;
        bool needsLookup (int64_t now) const;
    };

    // Made on first use, as MDNS_Win.
    static MDNS* getInstance();
    static MDNS* getExisting();

    ~MDNS() override;

    // Join before start(). The last listener that leaves stops everything, so nobody else calls stop() while
    // others may be joining. False when it was not there.
    void addListener (Listener*);
    bool removeListener (Listener*);
    bool hasListeners() const;

    virtual void start() = 0;
    virtual void stop() = 0;
    virtual bool isStarted() const = 0;

    virtual void setDiscoveryEnabled (bool on) = 0;
    virtual bool isDiscoveryEnabled() const = 0;
    virtual void setPublishingEnabled (bool on) = 0;
    virtual bool isPublishingEnabled() const = 0;
    virtual bool isIPv6Enabled() const = 0; // whether IPv6 addresses are used too
    virtual void setIPv6Enabled (bool on) = 0;

    // This computer's addresses without loopback, the best one first.
    virtual void getLocalAddresses (Tarv::BList<Tarv::BNetAddress>& list);

    // Finding services of a type, for example "_midi2._udp".
    void startBrowsing (const Tarv::BString& serviceType);
    void stopBrowsing (const Tarv::BString& serviceType);

    // Announcing: replaces the service of the same name and type, or withdraws the one of the same port and
    // type.
    void publishService (const MDNSServiceDescriptor& service);

    // The place of an own service, or -1, and its withdrawal. The caller holds localLock around both.
    int findLocalService (int port, const Tarv::BString& serviceType) const;
    void unpublishService (int index);

    mutable Tarv::BCriticalSection localLock; // guards the services of this computer

    // Appends the known addresses of a host with the port. Empties the list for an unknown host.
    void getHostAddresses (const Tarv::BString& hostName, Tarv::BList<Tarv::BNetAddress>& list, int port,
                           bool withIPv6) const;
    bool hasHostAddresses (const Tarv::BString& hostName) const;

    void onTimer (Tarv::BTimer* timer) override;

protected:
    friend class MDNSServiceDescriptor;

    using Services = std::vector<std::unique_ptr<MDNSServiceDescriptor>>;

    MDNS();

    // The first and the last thing in the life of the most derived object.
    void becomeInstance();
    void shutDown();

    // Brings the network in line with the lists below.
    virtual void publishLocalServices() = 0;
    virtual void updateBrowsing() = 0;

    // Asks for all services again.
    virtual void forceDiscovery() = 0;

    // Some addresses are about to run out.
    virtual void requestAddressLookup() {}

    virtual void updateMaintenance();

    // For what is heard. The caller holds remoteLock for the first two and localLock for the third. An
    // instance is "Studio Host._midi2._udp", with or without ".local".
    virtual void addRemoteService (std::unique_ptr<MDNSServiceDescriptor> service);
    int findRemoteService (const Tarv::BString& name, const Tarv::BString& serviceType,
                           const Tarv::BString& hostName) const;
    int findLocalServiceByName (const Tarv::BString& name, const Tarv::BString& serviceType) const;
    bool isLocalService (const Tarv::BString& instance) const;

    // A ttl of 0 removes the address.
    void addHostAddress (const Tarv::BString& hostName, const Tarv::BNetAddress& address, int64_t ttl);
    void updateLocalHostAddresses();

    // The name that this computer has on the network: another one may have its own name already.
    void setLocalHostName (const Tarv::BString& name);

    // What the timers do.
    void notify();
    void maintain (int64_t now);

    // Held while everything starts or stops. It may be taken first only.
    Tarv::BCriticalSection startLock;

    // Locks are taken in the order remoteLock, then localLock or addressLock; never these two together.
    mutable Tarv::BCriticalSection remoteLock, addressLock;

    Services localServices;                                          // localLock
    Services remoteServices;                                         // remoteLock; in order of first sighting
    Tarv::BStringList browsedTypes;                                  // remoteLock
    std::map<Tarv::BString, std::vector<HostAddress>> hostAddresses; // addressLock

    Tarv::BTimer notificationTimer{ this, 20, false, "mDNS notification" };
    Tarv::BTimer maintenanceTimer{ this, 5000, true, "mDNS maintenance" };
    Tarv::BTimer forceDiscoveryTimer{ this, 50, false, "mDNS force discovery" };
    Tarv::BTimer localChangeTimer{ this, 5, false, "mDNS async local services changed" };

private:
    struct Notice
    {
        void (Listener::*event) (MDNS&, const MDNSServiceDescriptor&);
        MDNSServiceDescriptor service;
    };

    void collectFound (std::vector<Notice>& notices);
    void collectVanished (std::vector<Notice>& notices);
    void removeDuplicatesOf (const MDNSServiceDescriptor& service);
    void markHostServicesChanged (const Tarv::BString& hostName);
    void expireAddresses (int64_t now);
    void expireServices (int64_t now);

    Tarv::ListenerList<Listener> listeners;
    Tarv::BString localHostName; // addressLock; empty: the computer's own name
};

} // namespace Tr
