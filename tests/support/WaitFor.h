#pragma once

#include <algorithm>
#include <chrono>
#include <thread>

namespace support
{

// Whether the condition comes true: for what nobody tells of. The time is for busy computers; a test that
// passes doesn't use it up. Nor do looks that take long, such as the start of a program, keep a processor
// busy.
template <typename Condition>
bool waitFor (Condition&& condition, std::chrono::seconds longest = std::chrono::seconds (20))
{
    using Clock = std::chrono::steady_clock;
    auto begin = Clock::now();
    const auto limit = begin + longest;
    while (! condition())
    {
        const auto end = Clock::now();
        if (end > limit)
            return false;
        std::this_thread::sleep_for (std::clamp<Clock::duration> (end - begin, std::chrono::milliseconds (5),
                                                                  std::chrono::milliseconds (300)));
        begin = Clock::now();
    }
    return true;
}

} // namespace support
