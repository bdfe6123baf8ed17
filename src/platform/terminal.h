#pragma once

#include <string_view>

namespace platform
{

// Writes to standard output. It waits while the terminal is frozen, for ever if need be, and must not hold up
// the end of the program: call it on a thread that nobody waits for. False when nobody reads any more.
bool writeToTerminal (std::string_view text);

} // namespace platform
