#pragma once

#include <algorithm>
#include <chrono>
#include <thread>

namespace support
{

// Whether the condition comes true: for what nobody tells of. The time is for busy computers; a test that
// passes doesn't use it up. What comes at once is seen at once, so that the test meets what happens just
// then. Later looks leave pauses, those that take long, such as the start of a program, longer ones.
template <typename Condition>
bool waitFor (Condition&& condition, std::chrono::seconds longest = std::chrono::seconds (20))
{
    using Clock = std::chrono::steady_clock;
    const auto start = Clock::now();
    for (auto begin = start; ! condition(); begin = Clock::now())
    {
        const auto end = Clock::now();
        if (end - start > longest)
            return false;
        if (end - start < std::chrono::milliseconds (1))
            std::this_thread::yield();
        else
            std::this_thread::sleep_for (std::clamp<Clock::duration> (
                end - begin, std::chrono::milliseconds (5), std::chrono::milliseconds (300)));
    }
    return true;
}

} // namespace support
