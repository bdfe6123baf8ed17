#include "netmidi/mdns/MDNS.h"

#include "foundation/ErrorMessageCallback.h"
#include "foundation/Singleton.h"
#include "foundation/net/BNetWatcher.h"
#include "platform/lock.h"

#include <algorithm>
#include <utility>

namespace Tr
{

using Tarv::BNetAddress;
using Tarv::BString;

namespace
{

constinit Tarv::Singleton<MDNS> theInstance{ "MDNS" };

} // namespace

MDNS* MDNS::getInstance()
{
    return theInstance.get();
}

MDNS* MDNS::getExisting()
{
    return theInstance.getExisting();
}

MDNS::MDNS() = default;

MDNS::~MDNS()
{
    theInstance.deleted (this);
    notificationTimer.listener = nullptr;
    notificationTimer.stopAndWait();

    // Destroyed after the lock has been released: see `lock`.
    decltype (types) endedTypes;
    decltype (ownServices) endedServices;
    const Lock hold (lock);
    endedTypes.swap (types);
    endedServices.swap (ownServices);
}

//--- Listeners

void MDNS::addListener (Listener* listener)
{
    listeners.add (listener);
    followListeners();
}

bool MDNS::removeListener (Listener* listener)
{
    if (! listeners.remove (listener))
        return false;
    followListeners();
    return true;
}

void MDNS::followListeners()
{
    std::vector<std::unique_ptr<platform::ServiceSearch>> endedSearches;
    std::vector<std::unique_ptr<platform::AnnouncedService>> endedAnnouncements;
    const Lock hold (lock);
    if (std::exchange (isRunning, ! listeners.isEmpty()) == isRunning)
        return;

    changes.clear();
    for (auto& [name, type] : types)
    {
        endedSearches.push_back (std::exchange (type.search, isRunning ? search (name) : nullptr));
        type.found.clear();
    }
    for (auto& own : ownServices)
        endedAnnouncements.push_back (
            std::exchange (own.announcement, isRunning ? announce (own.service) : nullptr));
}

void MDNS::onTimer (Tarv::BTimer*)
{
    std::vector<MDNSChanges::Notice> notices;
    std::vector<BString> names;
    {
        const Lock hold (lock);
        for (const auto& [name, type] : types)
            changes.update (name, type.found);
        notices = changes.take();
        names.swap (announcedNames);
    }
    for (const auto& name : names)
        Tarv::logInfo ("mDNS: advertizing service: %s", name.c_str());
    for (const auto& [event, service] : notices)
    {
        const auto isNew = event == MDNSChanges::Event::discovered;
        const auto isGone = event == MDNSChanges::Event::vanished;
        if (isNew || isGone)
            Tarv::logInfo (isNew ? "mDNS: service discovered: %s" : "mDNS: service vanished: %s",
                           service.toString().c_str());
        const auto call = isNew    ? &Listener::serviceDiscovered
                          : isGone ? &Listener::serviceVanished
                                   : &Listener::serviceChanged;
        listeners.callNewestFirst ([&] (Listener& listener) { (listener.*call) (*this, service); });
    }
}

//--- Services of other computers

std::unique_ptr<platform::ServiceSearch> MDNS::search (const BString& serviceType)
{
    return std::make_unique<platform::ServiceSearch> (
        serviceType.c_str(),
        [this, serviceType] (const std::vector<platform::LocalService>& found)
        {
            {
                const Lock hold (lock);
                if (const auto type = types.find (serviceType); type != types.end())
                    type->second.found = found;
            }
            notificationTimer.start();
        });
}

void MDNS::startBrowsing (const BString& serviceType)
{
    const Lock hold (lock);
    const auto [type, isNew] = types.try_emplace (serviceType);
    if (isNew && isRunning)
        type->second.search = search (serviceType);
}

void MDNS::stopBrowsing (const BString& serviceType)
{
    Type ended;
    {
        const Lock hold (lock);
        const auto type = types.find (serviceType);
        if (type == types.end())
            return;
        ended = std::move (type->second);
        types.erase (type);
        changes.update (serviceType, {});
    }
    notificationTimer.start();
}

std::vector<MDNSServiceDescriptor> MDNS::getServices() const
{
    const Lock hold (lock);
    return { changes.getKnown().begin(), changes.getKnown().end() };
}

//--- Services of this computer

std::unique_ptr<platform::AnnouncedService> MDNS::announce (const MDNSServiceDescriptor& service)
{
    const auto type = service.serviceType;
    return std::make_unique<platform::AnnouncedService> (
        service.toLocalService(),
        [this, type] (const std::string& name)
        {
            {
                const Lock hold (lock);
                announcedNames.push_back (BString (name.c_str()) + "." + type + ".local");
            }
            notificationTimer.start();
        });
}

void MDNS::publishService (const MDNSServiceDescriptor& service)
{
    OwnService replaced;
    const Lock hold (lock);
    const auto find = [&] (auto&& matches) REQUIRES (lock)
    {
        return std::find_if (ownServices.begin(), ownServices.end(),
                             [&] (const OwnService& own) {
                                 return own.service.serviceType.equals (service.serviceType, true)
                                        && matches (own.service);
                             });
    };
    auto known = find ([&] (const auto& other) { return other.name.equals (service.name, true); });
    if (known == ownServices.end())
        known = find ([&] (const auto& other) { return other.port == service.port && service.port != 0; });
    if (known == ownServices.end())
        known = ownServices.emplace (known);
    else if (known->service.name != service.name || known->service.serviceType != service.serviceType)
        replaced = std::exchange (*known, {});

    known->service = service;
    if (known->announcement != nullptr)
        known->announcement->change (service.toLocalService());
    else if (isRunning)
        known->announcement = announce (service);
}

bool MDNS::unpublishService (int port, const BString& serviceType)
{
    OwnService withdrawn;
    const Lock hold (lock);
    const auto known = std::find_if (ownServices.begin(), ownServices.end(),
                                     [&] (const OwnService& own) {
                                         return own.service.port == port
                                                && own.service.serviceType.equals (serviceType, true);
                                     });
    if (port == 0 || known == ownServices.end())
        return false;
    withdrawn = std::move (*known);
    ownServices.erase (known);
    return true;
}

void MDNS::getLocalAddresses (Tarv::BList<BNetAddress>& list) const
{
    Tarv::BNetWatcher::getLocalAddresses (list, true, isIPv6Enabled, false);
    std::stable_sort (list.begin(), list.end(),
                      [] (const BNetAddress& one, const BNetAddress& other)
                      { return one.comparePreference (other) < 0; });
}

} // namespace Tr
