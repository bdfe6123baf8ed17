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

// The thread "MIDI": it hands on what has arrived at the ends of all ports, wherever these stand, one call at
// a time, and does nothing else. JACK tells of notes up to a period ahead: each waits until its time has
// come. Any thread may call.
class MidiDelivery
{
public:
    static MidiDelivery& instance(); // Starts with the first call and ends with the program.

    void add (const std::shared_ptr<PortEnd>&);
    void remove (const std::shared_ptr<PortEnd>&);

    void wake() { sem_post (&arrivals); } // Something has arrived.

    static bool isThisThread();

    enum class Waits
    {
        forUs,    // for messages and for calls of this program
        forOthers // who may never answer
    };

    // For those who bring messages here: runs a thread. When the program ends, `end` is called and must make
    // `run` return; one that soon returns by itself needs none. The program waits for that; for 2 s at most
    // when it depends on others. Throws std::system_error when the system has no thread left.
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
    size_t runningThreads[2] GUARDED_BY (lock) = {}; // by what they wait for
    Condition threadEnded;

    sem_t arrivals;
    std::vector<uint8_t> scratch; // the thread "MIDI" alone uses it
    std::atomic<bool> ending{ false };
};

} // namespace platform
