#include "platform/linux/network/multicast_thread.h"

#include "platform/lock.h"
#include "platform/system.h"

#include <chrono>
#include <poll.h>
#include <sys/eventfd.h>
#include <system_error>
#include <thread>
#include <utility>

namespace platform
{
namespace
{

constexpr dns::Time refreshInterval = 1000;
constexpr int maxPacketsAtOnce = 50;

thread_local bool isEngineThread = false;

dns::Time now()
{
    using namespace std::chrono;
    return duration_cast<milliseconds> (steady_clock::now().time_since_epoch()).count();
}

} // namespace

MulticastThread& MulticastThread::get()
{
    // Never deleted, because the thread may still run while the process ends.
    static auto& thread = *new MulticastThread();
    return thread;
}

MulticastThread::MulticastThread() : wakeDescriptor (::eventfd (0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

bool MulticastThread::isThisThread()
{
    return isEngineThread;
}

uint64_t MulticastThread::start (bool hasOneResult, const Callback& callback, const Step& begin)
{
    uint64_t request = 0;
    auto needsThread = false;
    {
        const Lock order (socketLock);
        refresh();
        const Lock hold (engineLock);
        request = ++lastRequest;
        requests[request] = { callback, hasOneResult };
        begin (*engine, request, now());
        needsThread = ! std::exchange (isRunning, true);
    }
    if (needsThread)
    {
        try
        {
            std::thread ([this] { run(); }).detach();
        }
        catch (const std::system_error&)
        {
            // The request waits until the next one starts the thread.
            const Lock hold (engineLock);
            isRunning = false;
        }
    }
    ::eventfd_write (wakeDescriptor, 1);
    return request;
}

void MulticastThread::change (uint64_t request, const Step& step)
{
    {
        const Lock hold (engineLock);
        if (! requests.contains (request))
            return;
        step (*engine, request, now());
    }
    sendPackets();
    ::eventfd_write (wakeDescriptor, 1);
}

void MulticastThread::end (uint64_t request, const Step& step)
{
    {
        Lock hold (engineLock);
        if (requests.erase (request) != 0)
            step (*engine, request, now());
        callEnded.wait (hold,
                        [&]() REQUIRES (engineLock) { return calledRequest != request || isThisThread(); });
    }
    sendPackets();
    ::eventfd_write (wakeDescriptor, 1);
}

void MulticastThread::refresh()
{
    sockets.refresh();
    const Lock hold (engineLock);
    if (engine == nullptr)
        engine = std::make_unique<MulticastDns> (static_cast<uint32_t> (now())
                                                 ^ static_cast<uint32_t> (::getpid()) << 16);
    engine->setLinks (sockets.links(), sockets.ownAddresses(), now());
}

void MulticastThread::sendPackets()
{
    const Lock order (socketLock);
    std::vector<dns::OutgoingPacket> packets;
    {
        const Lock hold (engineLock);
        if (engine != nullptr)
            packets = engine->takePackets();
    }
    sockets.send (packets);
}

void MulticastThread::run()
{
    isEngineThread = true;
    setThreadName ("mDNS");
    blockSignals();

    for (auto nextRefresh = now() + refreshInterval; ! hasEnded();)
    {
        std::vector<MulticastSockets::Member> members;
        {
            const Lock order (socketLock);
            members = sockets.members();
        }
        auto due = nextRefresh;
        {
            const Lock hold (engineLock);
            due = std::min (due, engine->nextDue());
        }
        waitForPackets (members, due);
        receive (members);
        if (now() >= nextRefresh)
        {
            const Lock order (socketLock);
            refresh();
            nextRefresh = now() + refreshInterval;
        }

        std::vector<dns::Result> results;
        {
            const Lock hold (engineLock);
            engine->advance (now());
            results = engine->takeResults();
        }
        sendPackets();
        for (const auto& result : results)
            deliver (result);
    }
}

void MulticastThread::waitForPackets (const std::vector<MulticastSockets::Member>& members, dns::Time until)
{
    std::vector<pollfd> wanted{ { wakeDescriptor, POLLIN, 0 } };
    for (const auto& member : members)
        wanted.push_back ({ member.socket.descriptor(), POLLIN, 0 });
    const auto wait = std::clamp<dns::Time> (until - now(), 0, refreshInterval);
    ::poll (wanted.data(), wanted.size(), static_cast<int> (wait));
    eventfd_t ignored = 0;
    ::eventfd_read (wakeDescriptor, &ignored);
}

void MulticastThread::receive (const std::vector<MulticastSockets::Member>& members)
{
    std::vector<uint8_t> bytes;
    dns::Endpoint sender;
    for (const auto& member : members)
        for (int count = 0; count < maxPacketsAtOnce; ++count)
        {
            const auto size = MulticastSockets::read (member, bytes, sender);
            if (size < 0)
                break;
            const Lock hold (engineLock);
            engine->receive (member.link.id, sender, bytes.data(), static_cast<size_t> (size), now());
        }
}

void MulticastThread::deliver (const dns::Result& result)
{
    Callback callback;
    {
        const Lock hold (engineLock);
        const auto found = requests.find (result.request);
        if (found == requests.end())
            return;
        callback = found->second.callback;
        if (found->second.hasOneResult)
            requests.erase (found);
        calledRequest = result.request;
    }
    callback (result);
    {
        const Lock hold (engineLock);
        calledRequest = 0;
    }
    callEnded.notify_all();
}

bool MulticastThread::hasEnded()
{
    const Lock order (socketLock);
    const Lock hold (engineLock);
    if (! requests.empty())
        return false;
    sockets.send (engine->takePackets());
    sockets.close();
    engine.reset();
    isRunning = false;
    return true;
}

} // namespace platform
