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

    // The display's time stamps have 32 bits, and begin again at 0 every 49.7 days. The display may also
    // belong to another computer, which was suspended meanwhile.
    constexpr double longest = 10000;
    if (least && delay > *least + longest)
        least = delay;

    // A program that simulates presses may give them time stamps far in the future. These say nothing about
    // the display's clock, and don't count as the shortest delay.
    constexpr double farthestAhead = 10000;
    if (delay > -farthestAhead)
        least = std::min (least.value_or (delay), delay);
    return delay - least.value_or (0);
}
