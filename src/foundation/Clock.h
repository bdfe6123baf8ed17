#pragma once

#include "platform/steady_clock.h"

#include <cstdint>

namespace Tarv
{

// Milliseconds since the first use of the clock. They start again at 0 after 49.7 days: compare times by
// their difference only.
uint32_t millisecondsSinceStart();

// The same clock without an end.
int64_t longMillisecondsSinceStart();

using platform::steadyMicroseconds;

// Time since its first call, in so many units per second (1,000,000 for microseconds).
uint64_t highResolutionTime (uint64_t unitsPerSecond);

} // namespace Tarv
