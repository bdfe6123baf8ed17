#pragma once

#include <string>
#include <sys/types.h>
#include <vector>

namespace platform
{

// Starts a program of the desktop, which may outlive this one. It is searched for as in a shell, gets the
// words unchanged, and has no terminal. Returns the number of its process, or 0 if it can't be started.
// Afterwards call waitpid for the process, on a thread that may wait as long as the program runs.
pid_t startProgram (std::vector<std::string> words);

} // namespace platform
