#pragma once

#include <cstdint>

namespace Tarv
{

// Random numbers from the system, suitable for secrets. Thread-safe.

// A number from `a` to `b`, both included; `a` if `b` isn't larger.
int randomRange (int a, int b);

uint32_t random32();

} // namespace Tarv
