#pragma once

#include <functional>

namespace platform
{

enum class SystemNotice
{
    serialPortsChanged, // One came, went or got other rights.
    goesToSleep,        // The computer, no sooner than the function has returned. It waits 5 s at most.
    isAwake,
    addressesChanged // Of this computer, in its networks. Mostly several come at once.
};

// Calls the function for each notice, one after the other on the thread "System". It takes the place of the
// one before; null ends the notices. Returns when nobody is inside the old one any more, unless called from
// there.
//
// False when the system doesn't tell of serial ports.
bool hearSystem (std::function<void (SystemNotice)> function);

} // namespace platform
