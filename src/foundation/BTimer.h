#pragma once

#include "foundation/BString.h"

#include <atomic>
#include <memory>

namespace Tarv
{

struct TimerRecord;

// Calls its listener after a delay, once or again and again. Owners embed it. A start while it runs
// postpones the call, so it also serves to gather changes.
//
// Listeners are called on the thread of the timer's manager, one thread for each manager name. Most
// timers use the manager without a name, so a listener that blocks takes a manager of its own.
// A listener may start, stop and destroy timers, the one that calls it included.
class BTimer
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void onTimer (BTimer* timer) = 0;
    };

    // Times are milliseconds. With autoDelete the timer was made with new and goes when it has ended.
    BTimer (Listener* timerListener, int timerInterval, bool isRepeating, const BString& timerName,
            bool deletesItself = false);
    BTimer (const BString& nameOfManager, Listener* timerListener, int timerInterval, bool isRepeating,
            const BString& timerName);

    // Waits as stopAndWait() does.
    ~BTimer();

    BTimer (const BTimer&) = delete;
    BTimer& operator= (const BTimer&) = delete;

    // May change at any time, also inside a call. Null is not called.
    std::atomic<Listener*> listener;
    std::atomic<int> firstDelay{ -1 }; // from every start to the first call; -1 stands for the interval
    std::atomic<int> interval;
    std::atomic<bool> repeat;
    std::atomic<bool> autoDelete;      // Nothing calls this yet.
    std::atomic<bool> catchUp{ true }; // Late calls follow each other at once; else each period starts anew.
    BString name;                      // for messages, as it is at start()

    void start();

    // No further call begins. One that is under way goes on: see stopAndWait().
    void stop();

    // Also waits for a call that is under way, however long it takes, unless it is on this thread. The most
    // derived destructor of a listener calls it when the timer belongs to a base class: the base would wait
    // too late.
    void stopAndWait();

    bool isRunning() const;

private:
    const BString managerName;
    const std::shared_ptr<TimerRecord> record; // what the manager knows of this timer
};

} // namespace Tarv
