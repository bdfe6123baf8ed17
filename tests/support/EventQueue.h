#pragma once

#include "platform/lock.h"

#include <chrono>
#include <deque>
#include <string>
#include <vector>

namespace support
{

// Collects the events that listeners receive, in order, for a test that waits for them. Thread-safe.
class EventQueue
{
public:
    void add (std::string event)
    {
        const Lock hold (lock);
        events.push_back (std::move (event));
        added.notify_all();
    }

    // Returns the next event, or "nothing came" after the timeout.
    std::string next (std::chrono::milliseconds longest = std::chrono::seconds (20))
    {
        Lock hold (lock);
        if (! added.wait_for (hold, longest, [this] { return ! events.empty(); }))
            return "nothing came";
        auto first = std::move (events.front());
        events.pop_front();
        return first;
    }

    // Takes the events up to `last`. After a timeout, the last element is "nothing came".
    std::vector<std::string> takeUntil (const std::string& last)
    {
        std::vector<std::string> taken;
        do
            taken.push_back (next());
        while (taken.back() != last && taken.back() != "nothing came");
        return taken;
    }

    // Takes the events that have come so far, without waiting.
    std::vector<std::string> take()
    {
        const Lock hold (lock);
        std::vector<std::string> taken (events.begin(), events.end());
        events.clear();
        return taken;
    }

private:
    Mutex lock;
    Condition added;
    std::deque<std::string> events;
};

} // namespace support
