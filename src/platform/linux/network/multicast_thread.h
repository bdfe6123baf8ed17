#pragma once

#include "platform/linux/network/multicast_dns.h"
#include "platform/linux/network/multicast_sockets.h"
#include "platform/lock.h"

#include <functional>
#include <map>
#include <memory>

namespace platform
{

// Runs the engine of multicast DNS with sockets, on the thread "mDNS", while there is any request.
// Thread-safe, and may be called from a callback. Exists until the process ends.
class MulticastThread
{
public:
    static MulticastThread& get();

    // Called on the thread "mDNS", without a lock.
    using Callback = std::function<void (const dns::Result&)>;

    // What the engine is to do for a request. Called before `start`, `change` or `end` returns, while the
    // engine is locked.
    using Step = std::function<void (MulticastDns&, uint64_t request, dns::Time now)>;

    // Returns the number of the request. With `hasOneResult`, the request ends after its first result.
    uint64_t start (bool hasOneResult, const Callback&, const Step&);

    // When `change` or `end` returns, the packets of the step have been sent. If there is no such request,
    // nothing happens.
    void change (uint64_t request, const Step&);

    // When this returns, no other thread is calling the callback of the request any more.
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

    // `socketLock` is held while sockets change and while packets are sent, so that packets keep their order.
    // `engineLock` may be taken while `socketLock` is held, but not the reverse.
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
