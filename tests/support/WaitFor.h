#pragma once

#include <algorithm>
#include <chrono>
#include <thread>

namespace support
{

// Returns true as soon as the condition holds, and false after the timeout. Use this only for changes that no
// event reports. The timeout is for busy computers: a test that passes doesn't use it up.
// The first checks follow each other without a pause, so that the test can act right at the moment of a
// change. Later checks leave pauses, which are longer if the check itself takes long, such as the start of a
// program.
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
