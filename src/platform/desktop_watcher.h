#pragma once

#include "platform/desktop.h"

#include <functional>
#include <memory>

namespace platform
{

// While it exists, it keeps the monitors and colours of platform/desktop.h up to date. It also notifies the
// windows when desktopScale() changes, as JUCE does when monitors change. Create one on the message thread
// before you ask for monitors or colours, and destroy it there.
class DesktopWatcher
{
public:
    // Waits up to 300 ms until the desktop reports its colours. If they are reported later, that counts as a
    // change. `changed` is called on the message thread after each change.
    explicit DesktopWatcher (std::function<void (DesktopChange)> changed);
    ~DesktopWatcher();

    DesktopWatcher (const DesktopWatcher&) = delete;
    DesktopWatcher& operator= (const DesktopWatcher&) = delete;

private:
    class Implementation;
    const std::unique_ptr<Implementation> implementation;
};

} // namespace platform
