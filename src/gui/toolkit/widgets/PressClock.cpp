#include "gui/toolkit/widgets/PressClock.h"

#include <algorithm>

void PressClock::begin (int64_t computersTime, double now)
{
    if (! start)
        start = static_cast<double> (computersTime) - now;
}

double PressClock::delayOf (int64_t timeOfPress, double now)
{
    const double delay = now + start.value_or (0) - static_cast<double> (timeOfPress);

    // The display counts in 32 bits, and begins anew every 49.7 days. And it may belong to another computer,
    // which has slept meanwhile.
    constexpr double longest = 10000;
    if (least && delay > *least + longest)
        least = delay;

    // Whoever reports presses of a time to come means them so.
    constexpr double farthestAhead = 10000;
    if (delay > -farthestAhead)
        least = std::min (least.value_or (delay), delay);
    return delay - least.value_or (0);
}
