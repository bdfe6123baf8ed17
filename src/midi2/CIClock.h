#pragma once

#include "foundation/Clock.h"

#include <atomic>
#include <cstdint>

namespace Tr
{

// The clock for all of MIDI-CI, in ms. Tests advance it by `ciClockOffset`.
inline std::atomic<int64_t> ciClockOffset{ 0 };

inline int64_t ciTime()
{
    return Tarv::longMillisecondsSinceStart() + ciClockOffset;
}

} // namespace Tr
