#pragma once

#include <functional>
#include <string>
#include <vector>

// One program runs for each user and home folder. A later start hands its command line to it.
namespace platform
{

// True when a running program took the words. One that is ending takes none: this waits for its end.
bool handOverCommandLine (const std::vector<std::string>& words);

// From now on the function gets the words of every later start, on a thread of the layer. It returns false when
// these words end the program, and gets no others then. Null ends it too, and waits for a running call. Later
// starts wait until this process has ended, and then run by themselves.
// False when another program watches already. One thread calls it.
bool watchSecondStarts (std::function<bool (const std::vector<std::string>&)> function);

} // namespace platform
