#pragma once

#include <string_view>

namespace platform
{

// Writes to standard output. If the user has stopped the terminal's output with Ctrl+S, this waits until it
// goes on, which may be never. So call this on a thread for which the end of the program doesn't wait.
// Returns false if the output can't be written any more.
bool writeToTerminal (std::string_view text);

} // namespace platform
