#pragma once

#include "platform/lock.h"

#include <chrono>
#include <deque>
#include <string>
#include <vector>

namespace support
{

// What listeners were told, in order, for a test that waits for it. Any thread may add.
class EventQueue
{
public:
    void add (std::string event)
    {
        const Lock hold (lock);
        events.push_back (std::move (event));
        added.notify_all();
    }

    // The next event; "nothing came" after the time.
    std::string next (std::chrono::milliseconds longest = std::chrono::seconds (20))
    {
        Lock hold (lock);
        if (! added.wait_for (hold, longest, [this] { return ! events.empty(); }))
            return "nothing came";
        auto first = std::move (events.front());
        events.pop_front();
        return first;
    }

    // Takes events up to this one, which is the last of the result unless the time ran out.
    std::vector<std::string> takeUntil (const std::string& last)
    {
        std::vector<std::string> taken;
        do
            taken.push_back (next());
        while (taken.back() != last && taken.back() != "nothing came");
        return taken;
    }

    // What is there now.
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
