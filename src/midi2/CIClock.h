#pragma once

#include "foundation/Clock.h"

#include <atomic>
#include <cstdint>

namespace Tr
{

// Milliseconds, for everything that MIDI-CI times. Tests move it on by the offset.
inline std::atomic<int64_t> ciClockOffset{ 0 };

inline int64_t ciTime()
{
    return Tarv::longMillisecondsSinceStart() + ciClockOffset;
}

} // namespace Tr
