#pragma once

#include "platform/linux/port_end.h"

#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <semaphore.h>
#include <vector>

namespace platform
{

// The thread "MIDI": it hands on what has arrived at the ends of all ports, wherever these stand, one call at
// a time, and does nothing else. Any thread may call.
class MidiDelivery
{
public:
    static MidiDelivery& instance(); // Starts with the first call and ends with the program.

    void add (const std::shared_ptr<PortEnd>&);
    void remove (const std::shared_ptr<PortEnd>&);

    void wake() { sem_post (&arrivals); } // Something has arrived.

    static bool isThisThread();

    // For those who bring messages here: runs a thread that lasts as long as the program. When that ends,
    // `end` is called and must make `run` return. The program waits for it, but not for ever.
    void runThread (const char* name, std::function<void()> run, std::function<void()> end);

private:
    using Ends = std::vector<std::shared_ptr<PortEnd>>;

    MidiDelivery();
    void deliver();
    void shutDown();

    std::mutex lock; // Guards what follows; held for moments only.
    std::shared_ptr<const Ends> ends = std::make_shared<const Ends>();
    std::vector<std::function<void()>> threadEnds;
    size_t runningThreads = 0;
    std::condition_variable threadEnded;

    sem_t arrivals;
    std::atomic<bool> ending{ false };
};

} // namespace platform
