#pragma once

#include "platform/linux/network/multicast_dns.h"
#include "platform/linux/network/multicast_sockets.h"
#include "platform/lock.h"

#include <functional>
#include <map>
#include <memory>

namespace platform
{

// Drives the engine of multicast DNS with real sockets, on the thread "mDNS", while there is any request.
// Any thread may call it, also a callback. Lives until the end of the process.
class MulticastThread
{
public:
    static MulticastThread& get();

    // Runs on the thread "mDNS", without a lock.
    using Callback = std::function<void (const dns::Result&)>;

    // What the engine shall do for a request. Runs before the call returns, with the engine locked.
    using Step = std::function<void (MulticastDns&, uint64_t request, dns::Time now)>;

    // The number of the request. One with one result ends with it.
    uint64_t start (bool hasOneResult, const Callback&, const Step&);

    // What the step sends has left when these return. Nothing happens when there is no such request.
    void change (uint64_t request, const Step&);

    // No callback runs after its return, but for one that it is called from.
    void end (uint64_t request, const Step&);

    static bool isThisThread();

private:
    struct Request
    {
        Callback callback;
        bool hasOneResult;
    };

    MulticastThread();

    void run();
    void refresh() REQUIRES (socketLock);
    void waitForPackets (const std::vector<MulticastSockets::Member>&, dns::Time until);
    void receive (const std::vector<MulticastSockets::Member>&);
    void deliver (const dns::Result&);
    void sendPackets();
    bool hasEnded();

    // Sockets change and packets leave under the first lock, in their order. The second one may be taken
    // while the first is held, not the reverse.
    Mutex socketLock;
    Mutex engineLock;
    MulticastSockets sockets GUARDED_BY (socketLock);
    std::unique_ptr<MulticastDns> engine GUARDED_BY (engineLock);
    std::map<uint64_t, Request> requests GUARDED_BY (engineLock);
    uint64_t lastRequest GUARDED_BY (engineLock) = 0;
    bool isRunning GUARDED_BY (engineLock) = false;
    uint64_t calledRequest GUARDED_BY (engineLock) = 0; // whose callback is running
    Condition callEnded;
    const int wakeDescriptor;
};

} // namespace platform
