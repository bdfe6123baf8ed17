#pragma once

#include "platform/desktop.h"

#include <functional>
#include <memory>

namespace platform
{

// Keeps what platform/desktop.h tells about monitors and colours up to date while it lives, and tells the
// windows when desktopScale() changes, as when the monitors do. The program makes
// one on the message thread before it asks for either, and deletes it there.
class DesktopWatcher
{
public:
    // Waits up to 300 ms for the desktop's answer; a later one still counts. The function hears on the
    // message thread of what changes afterwards.
    explicit DesktopWatcher (std::function<void (DesktopChange)> changed);
    ~DesktopWatcher();

    DesktopWatcher (const DesktopWatcher&) = delete;
    DesktopWatcher& operator= (const DesktopWatcher&) = delete;

private:
    class Implementation;
    const std::unique_ptr<Implementation> implementation;
};

} // namespace platform
