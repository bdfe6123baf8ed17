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

// Announces services of this computer and finds those of others, by multicast DNS. Runs as long as it has
// listeners. When it stops, it keeps its service types and services for the next start.
//
// Thread-safe. Changes are collected for 50 ms. Then the listeners are called on the thread of the default
// timers, without a lock.
class MDNS : public Tarv::AutoDelete, private Tarv::BTimer::Listener
{
public:
    // Called for services of all types. If a service has been renamed, it is discovered under the new name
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
    bool removeListener (Listener*); // false if it wasn't registered

    // Begins or stops to look for services of a type, for example "_midi2._udp". After stopBrowsing, the
    // listeners are told that all services of this type have vanished.
    void startBrowsing (const Tarv::BString& serviceType);
    void stopBrowsing (const Tarv::BString& serviceType);
    std::vector<MDNSServiceDescriptor> getServices() const; // of all types, as reported to listeners

    // Announces a service. It replaces the one with the same name and type, or else the one with the same
    // port and type. If another computer has the name, the service is announced as "Name (2)".
    void publishService (const MDNSServiceDescriptor&);

    // Returns false if there is no such service.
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

    // Searches and announcements are created while it is held, but destroyed without it. Their destructors
    // wait for the thread "mDNS", which takes this lock to store its results.
    mutable Mutex lock;
    std::map<Tarv::BString, Type> types GUARDED_BY (lock);
    std::vector<OwnService> ownServices GUARDED_BY (lock);
    std::vector<Tarv::BString> announcedNames GUARDED_BY (lock); // for the log
    MDNSChanges changes GUARDED_BY (lock);
    bool isRunning GUARDED_BY (lock) = false;
};

} // namespace Tr
