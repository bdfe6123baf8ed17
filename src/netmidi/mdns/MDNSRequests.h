#pragma once

#include "netmidi/mdns/MDNS_Win.h"
#include "platform/dnsapi.h"

#include <functional>
#include <utility>

namespace Tr
{

// What the three kinds of request have in common. Each start has a number of its own, which comes back with
// the callback. A callback whose number is no longer known only frees what it got, so a request may end at
// any time. Everything but the constants is guarded by requestLock.
struct MDNS_Win::Request
{
    enum class State
    {
        idle,
        pending, // accepted
        done,    // browsing with results, resolved or registered
        failed
    };

    explicit Request (MDNS_Win& owner) : mdns (owner) {}

    // Hands an idle or failed request to the API, unless it was cancelled meanwhile. `start` and `cancel`
    // are calls of the API. The result is its error, or 0.
    template <typename Start, typename Cancel>
    uint32_t startWith (Start&& start, Cancel&& cancel)
    {
        uint64_t own = 0;
        {
            const Tarv::BAutoLock hold (mdns.requestLock);
            if (state == State::pending || state == State::done)
                return 0;
            state = State::pending;
            own = number = ++mdns.lastNumber;
        }
        DNS_SERVICE_CANCEL handle{};
        const auto result = start (reinterpret_cast<void*> (static_cast<uintptr_t> (own)), &handle);

        Tarv::BAutoLock hold (mdns.requestLock);
        const auto isAccepted = result == 0 || result == DNS_REQUEST_PENDING;
        if (number != own)
        {
            hold.unlock();
            cancel (&handle);
            return 0;
        }
        if (isAccepted)
            cancelHandle = handle;
        else
            state = State::failed;
        return isAccepted ? 0 : result;
    }

    // Makes it idle. The handle is for the API's cancel call.
    DNS_SERVICE_CANCEL leave()
    {
        const Tarv::BAutoLock hold (mdns.requestLock);
        state = State::idle;
        number = 0;
        return std::exchange (cancelHandle, {});
    }

    // The request that a callback is for, or null. Sets its new state.
    template <typename T>
    static std::shared_ptr<T> find (MDNS_Win& mdns, const Requests<T>& requests, const void* context,
                                    State newState)
    {
        const Tarv::BAutoLock hold (mdns.requestLock);
        for (const auto& [key, request] : requests)
            if (request->number != 0 && request->number == reinterpret_cast<uintptr_t> (context))
            {
                request->state = newState;
                return request;
            }
        return nullptr;
    }

    MDNS_Win& mdns;
    State state = State::idle;
    uint64_t number = 0;
    DNS_SERVICE_CANCEL cancelHandle{};
    bool inUse = false;
};

// Looks for all services of a type.
struct MDNS_Win::BrowseRequest : Request
{
    BrowseRequest (MDNS_Win& owner, const Tarv::BString& type);

    void start();
    void cancel();

    static void browseCallback (uint32_t status, void* context, DNS_RECORD* records);

    const Tarv::BString serviceType, queryName;

private:
    void onRecord (const DNS_RECORD& record);
    void onPtrRecord (const Tarv::BString& target, uint32_t ttl);
    void onSrvRecord (const Tarv::BString& owner, const Tarv::BString& host, int port, uint32_t ttl);
    void onTxtRecord (const Tarv::BString& owner, const Tarv::BStringList& strings);
    MDNSServiceDescriptor* updateService (int recordType, const Tarv::BString& instance, uint32_t ttl,
                                          const Tarv::BString& host);

    bool failureReported = false;
};

// Asks for the host, port and TXT record of one service.
struct MDNS_Win::ResolveRequest : Request
{
    ResolveRequest (MDNS_Win& owner, const Tarv::BString& instance, const Tarv::BString& type);

    void start();
    void cancel();

    static void resolveCallback (uint32_t status, void* context, DNS_SERVICE_INSTANCE* instance);

    const Tarv::BString name, serviceType, instanceName;

private:
    void onResolved (const DNS_SERVICE_INSTANCE& instance);
};

// Announces one service of this computer.
struct MDNS_Win::RegisterRequest : Request
{
    using Request::Request;
    ~RegisterRequest();

    // Registers the service, or its changes. False when the API refused it.
    bool start();
    void deregister();

    static void registerCallback (uint32_t status, void* context, DNS_SERVICE_INSTANCE* instance);

    MDNSServiceDescriptor getService() const;

    MDNSServiceDescriptor service; // as it is to be registered, under the name that it got

private:
    void onRegistered (const DNS_SERVICE_INSTANCE& instance);
    void rename (const Tarv::BString& newName);

    // Used by one thread at a time, under publishLock. The API knows the registration by the first.
    DNS_SERVICE_REGISTER_REQUEST request{};
    bool isKnown = false; // to the API, also when it refused a later change
};

// Calls the function with the MDNS_Win that exists, which stays meanwhile.
void withMDNS (const std::function<void (MDNS_Win&)>& function);

// The text without a ".local" at its end.
Tarv::BString withoutDomain (const char16_t* name);

} // namespace Tr
