#pragma once

#include "foundation/AutoDelete.h"
#include "foundation/BTimer.h"
#include "foundation/ListenerList.h"
#include "netmidi/mdns/MDNSChanges.h"
#include "platform/lock.h"

#include <atomic>
#include <map>
#include <memory>

namespace Tr
{

// Announces services of this computer and finds those of others (multicast DNS), while it has listeners:
// the first one starts it, and the last one that leaves stops it. It keeps its types and services.
//
// Any thread may call it. Changes are gathered for some milliseconds; listeners are then called on the
// default timer thread, without a lock.
class MDNS : public Tarv::AutoDelete, private Tarv::BTimer::Listener
{
public:
    // Hears of the services of all types. A service that got another name is discovered under the new one
    // before the old one vanishes.
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void serviceDiscovered (MDNS&, const MDNSServiceDescriptor&) {}

        virtual void serviceChanged (MDNS&, const MDNSServiceDescriptor&) {}

        virtual void serviceVanished (MDNS&, const MDNSServiceDescriptor&) {}
    };

    MDNS();
    ~MDNS() override;

    static MDNS* getInstance();
    static MDNS* getExisting();

    void addListener (Listener*);
    bool removeListener (Listener*); // False when it was none.

    // Finding services of a type, for example "_midi2._udp". All of them vanish when it ends.
    void startBrowsing (const Tarv::BString& serviceType);
    void stopBrowsing (const Tarv::BString& serviceType);
    std::vector<MDNSServiceDescriptor> getServices() const; // that listeners have heard of, of all types

    // Announcing: replaces the service of the same name and type, or else that of the same port and type.
    // When another computer has the name, the service is known as "Name (2)".
    void publishService (const MDNSServiceDescriptor&);

    // False when there is no such service.
    bool unpublishService (int port, const Tarv::BString& serviceType);

    // Whether IPv6 addresses are used too.
    std::atomic<bool> isIPv6Enabled{ false };

    // This computer's addresses without loopback, the best one first.
    void getLocalAddresses (Tarv::BList<Tarv::BNetAddress>& list) const;

private:
    struct Type
    {
        std::unique_ptr<platform::ServiceSearch> search;
        std::vector<platform::LocalService> found;
    };

    struct OwnService
    {
        MDNSServiceDescriptor service;
        std::unique_ptr<platform::AnnouncedService> announcement;
    };

    void onTimer (Tarv::BTimer*) override;
    void followListeners();
    std::unique_ptr<platform::ServiceSearch> search (const Tarv::BString& serviceType);
    std::unique_ptr<platform::AnnouncedService> announce (const MDNSServiceDescriptor&);

    Tarv::ListenerList<Listener> listeners;
    Tarv::BTimer notificationTimer{ this, 50, false, "mDNS notification" };

    // Searches and announcements begin under it, but end without it: their end waits for the thread "mDNS",
    // which stores what it has found here.
    mutable Mutex lock;
    std::map<Tarv::BString, Type> types GUARDED_BY (lock);
    std::vector<OwnService> ownServices GUARDED_BY (lock);
    std::vector<Tarv::BString> announcedNames GUARDED_BY (lock); // for the log
    MDNSChanges changes GUARDED_BY (lock);
    bool isRunning GUARDED_BY (lock) = false;
};

} // namespace Tr
