#pragma once

#include "platform/steady_clock.h"

#include <cstdint>

namespace Tarv
{

// Milliseconds since the clock was first used. They restart at 0 after 49.7 days, so compare times only by
// their difference.
uint32_t millisecondsSinceStart();

// The same clock, but it never restarts.
int64_t longMillisecondsSinceStart();

using platform::steadyMicroseconds;

// The time since the first call of this function. `unitsPerSecond` chooses the unit, for example 1,000,000
// for microseconds.
uint64_t highResolutionTime (uint64_t unitsPerSecond);

} // namespace Tarv
