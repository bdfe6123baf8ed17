#pragma once

#include <chrono>
#include <thread>

namespace support
{

// Whether the condition comes true: for what nobody tells of. The time is for busy computers; a test that
// passes doesn't use it up.
template <typename Condition>
bool waitFor (Condition&& condition, std::chrono::seconds longest = std::chrono::seconds (20))
{
    const auto limit = std::chrono::steady_clock::now() + longest;
    while (! condition())
    {
        if (std::chrono::steady_clock::now() > limit)
            return false;
        std::this_thread::sleep_for (std::chrono::milliseconds (5));
    }
    return true;
}

} // namespace support
