#pragma once

#include "platform/linux/midi/port_end.h"
#include "platform/lock.h"

#include <atomic>
#include <functional>
#include <memory>
#include <semaphore.h>
#include <vector>

namespace platform
{

// Runs the thread "MIDI", which passes what has arrived at any port to the port's receiver, one call at a
// time. JACK delivers notes up to one period early, so each message waits until its time has come.
// Thread-safe.
class MidiDelivery
{
public:
    static MidiDelivery& instance(); // Starts with the first call and ends with the program.

    void add (const std::shared_ptr<PortEnd>&);
    void remove (const std::shared_ptr<PortEnd>&);

    void wake() { sem_post (&arrivals); } // call this when something has arrived

    static bool isThisThread();

    enum class Waits
    {
        forUs,    // for messages or calls of this program
        forOthers // for servers or devices, which may never answer
    };

    // Runs a thread that brings messages here, or works for a port. When the program ends, `end` is called
    // and must make `run` return. If `run` soon returns by itself, `end` may be null. The program doesn't end
    // before `run` has returned, but with `forOthers` it waits for 2 s at most. Throws std::system_error if
    // the system can start no more threads.
    void runThread (const char* name, Waits, std::function<void()> run, std::function<void()> end = nullptr);

private:
    using Ends = std::vector<std::shared_ptr<PortEnd>>;

    MidiDelivery();
    void deliver();
    bool handOn (int64_t until, int64_t& next); // as PortEnd::deliver, for all ports
    void waitUntil (int64_t time);              // or until something arrives
    void shutDown();

    Mutex lock; // Held for moments only.
    std::shared_ptr<const Ends> ends GUARDED_BY (lock) = std::make_shared<const Ends>();
    std::vector<std::function<void()>> threadEnds GUARDED_BY (lock);
    size_t runningThreads[2] GUARDED_BY (lock) = {}; // by `Waits`
    Condition threadEnded;

    sem_t arrivals;
    std::vector<uint8_t> scratch; // accessed only on the thread "MIDI"
    std::atomic<bool> ending{ false };
};

} // namespace platform
