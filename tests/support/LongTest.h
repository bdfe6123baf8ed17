#pragma once

#include <cstdlib>

namespace support
{

// Whether TARV_LONG_TEST is in the environment. If so, some tests play for minutes, and the tests that always
// take minutes aren't skipped.
inline const bool isLongTest = std::getenv ("TARV_LONG_TEST") != nullptr;

} // namespace support
