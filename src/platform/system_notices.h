#pragma once

#include <functional>

namespace platform
{

enum class SystemNotice
{
    serialPortsChanged, // a port has come, gone or got other access rights
    goesToSleep,        // The computer goes to sleep when the function has returned, or after 5 s.
    isAwake,
    // Addresses of this computer may have changed, or a cable was plugged in or out. Usually several of these
    // notices come at once.
    addressesChanged
};

// The function is called for each notice, one at a time, on the thread "System". It replaces the former one.
// Null ends the notices. When this returns, no other thread is calling the former function any more.
//
// Returns false if the system doesn't report changes of serial ports.
bool setSystemListener (std::function<void (SystemNotice)> function);

} // namespace platform
