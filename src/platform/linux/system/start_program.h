#pragma once

#include <string>
#include <sys/types.h>
#include <vector>

namespace platform
{

// Starts a program of the desktop, found as a shell finds it, that outlives this one. It gets the words as
// they are, and no terminal. 0 when it can't be started.
// The caller waits for its end, on a thread that may take as long.
pid_t startProgram (std::vector<std::string> words);

} // namespace platform
