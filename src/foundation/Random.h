#pragma once

#include <cstdint>

namespace Tarv
{

// Random numbers of the system, fit for secrets. Any thread may draw.

// A number from a to b, both included; a when b is not larger.
int randomRange (int a, int b);

uint32_t random32();

} // namespace Tarv
