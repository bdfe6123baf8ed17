#pragma once

#include "platform/sockets.h"

#include <chrono>
#include <optional>

namespace platform
{

// After a gap TCP is silent for as long again, since it repeats what got lost ever more seldom. This has it
// repeat that every 1.2 seconds until the peer has it all. For one connected socket, and one thread.
class SteadyRepeats
{
public:
    // To be called before each wait for data: how many milliseconds that may last. The connection ends when
    // the next call comes more than a second later than that; on a busy computer there is more time.
    int look (const Socket&);

private:
    using Clock = std::chrono::steady_clock;
    std::optional<Clock::time_point> first; // repeat of what the peer doesn't have yet
    Clock::time_point lastLook;
    Clock::duration slowest{};
    bool isStuck = false; // A repeat couldn't leave this computer.
};

} // namespace platform
