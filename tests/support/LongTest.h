#pragma once

#include <cstdlib>

namespace support
{

// With TARV_LONG_TEST in the environment some tests play for minutes, and those run that always take so long.
inline const bool isLongTest = std::getenv ("TARV_LONG_TEST") != nullptr;

} // namespace support
