#pragma once

#include "foundation/net/BNetWatcher.h"
#include "netmidi/mdns/MDNS.h"

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>

namespace Tr
{

// MDNS on the DNS service API: registers the services of this computer, browses for types and resolves what
// it finds. The API calls back on a thread of its own; that changes the lists and starts timers, and never
// calls a listener.
class MDNS_Win final : public MDNS, private Tarv::BNetWatcher::Listener
{
public:
    MDNS_Win();
    ~MDNS_Win() override;

    void start() override;
    void stop() override;

    bool isStarted() const override { return started; }

    void setDiscoveryEnabled (bool on) override;

    bool isDiscoveryEnabled() const override { return discoveryEnabled; }

    void setPublishingEnabled (bool on) override;

    bool isPublishingEnabled() const override { return publishingEnabled; }

    bool isIPv6Enabled() const override { return ipv6Enabled; }

    void setIPv6Enabled (bool on) override { ipv6Enabled = on; }

    void onTimer (Tarv::BTimer* timer) override;

private:
    // One conversation with the API each: MDNSRequests.h
    struct Request;
    struct BrowseRequest;
    struct ResolveRequest;
    struct RegisterRequest;

    template <typename T>
    using Requests = std::map<Tarv::BString, std::shared_ptr<T>>;

    void publishLocalServices() override;
    void updateBrowsing() override;
    void forceDiscovery() override;
    void requestAddressLookup() override;
    void addressesChanged (const Tarv::BList<Tarv::BNetAddress>&,
                           const Tarv::BList<Tarv::BNetAddress>&) override;

    std::vector<std::shared_ptr<RegisterRequest>>
    collectRegistrations (std::vector<std::shared_ptr<RegisterRequest>>& unused);
    void unpublishAll();
    void stopDiscovery();
    void checkServiceAddresses();
    void lookUpHostAddresses();

    std::atomic<bool> started{ false }, discoveryEnabled{ true }, publishingEnabled{ true },
        ipv6Enabled{ false };

    // The first two keep the calls of the API in order and are held during them; its callbacks don't take
    // them. The last one guards the requests; it may be taken under any other lock, and none under it.
    Tarv::BCriticalSection discoveryLock, publishLock, requestLock;
    Requests<BrowseRequest> browseRequests;     // by service type
    Requests<ResolveRequest> resolveRequests;   // by instance: "Studio Host._midi2._udp"
    Requests<RegisterRequest> registerRequests; // by full name: "Studio Host._midi2._udp.local"
    uint64_t lastNumber = 0;

    Tarv::BTimer retryPublishTimer{ this, 5000, true, "mDNS retry publish" };
    Tarv::BTimer retryDiscoveryTimer{ this, 5000, false, "mDNS retry discovery" };

    // These wait for answers from the network, so they have a thread of their own.
    Tarv::BTimer checkAddressesTimer{ "mDNS-Win-Timer", this, 1000, false,
                                      "mDNS check service IP addresses" };
    Tarv::BTimer addressLookupTimer{ "mDNS-Win-Timer", this, 50, false, "mDNS IP lookup" };
    Tarv::BTimer restartDiscoveryTimer{ "mDNS-Win-Timer", this, 45000, true, "mDNS restart discovery" };
};

} // namespace Tr
