#pragma once

#include <atomic>
#include <cstdint>

namespace Tr
{

// How much a route sends back to the device that it comes from. A few notes come back too, but two computers
// that send each other's MIDI back go on for ever, as fast as they can. Any thread may call everything.
class ReturnLoad
{
public:
    static constexpr int mostPerSecond = 5000;

    // For each message, until it is too much. True once, then.
    bool exceeds (int64_t microseconds)
    {
        if (microseconds - begin.load (std::memory_order_relaxed) >= 1000000)
        {
            begin.store (microseconds, std::memory_order_relaxed);
            count.store (0, std::memory_order_relaxed);
        }
        return count.fetch_add (1, std::memory_order_relaxed) >= mostPerSecond
               && ! hasTooMuch.exchange (true);
    }

    bool isTooMuch() const { return hasTooMuch.load (std::memory_order_relaxed); }

    void reset()
    {
        begin = 0;
        hasTooMuch = false;
    }

private:
    std::atomic<int64_t> begin{ 0 }; // of the second that is counted
    std::atomic<int> count{ 0 };
    std::atomic<bool> hasTooMuch{ false };
};

} // namespace Tr
