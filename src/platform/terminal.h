#pragma once

#include <string_view>

namespace platform
{

// Writes to standard output. While the terminal is frozen, this waits, for ever if need be. So call it on a
// thread for which the end of the program doesn't wait. Returns false if the output can't be written any
// more.
bool writeToTerminal (std::string_view text);

} // namespace platform
