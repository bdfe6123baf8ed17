#include "platform/desktop.h"

#include <algorithm>
#include <mutex>
#include <utility>

namespace platform
{

namespace
{
std::mutex desktopLock;
bool isDark = false;

// Lives as long as the process: threads ask for the monitors until its end.
std::vector<Monitor>& storedMonitors()
{
    static auto& monitors = *new std::vector<Monitor>;
    return monitors;
}
} // namespace

std::vector<Monitor> listMonitors()
{
    const std::lock_guard hold (desktopLock);
    return storedMonitors();
}

bool isDarkTheme()
{
    const std::lock_guard hold (desktopLock);
    return isDark;
}

DesktopChange storeDesktop (std::vector<Monitor> monitors, bool dark)
{
    // The desktop may place its primary monitor anywhere, or name none.
    auto primary = std::find_if (monitors.begin(), monitors.end(), [] (const auto& m) { return m.primary; });
    if (primary == monitors.end())
        primary = monitors.begin();
    if (primary != monitors.end())
    {
        primary->primary = true;
        for (const auto [x, y] = std::pair (primary->x, primary->y); auto& monitor : monitors)
        {
            monitor.x -= x;
            monitor.y -= y;
        }
    }

    const std::lock_guard hold (desktopLock);
    const DesktopChange change{ monitors != storedMonitors(), dark != isDark };
    storedMonitors() = std::move (monitors);
    isDark = dark;
    return change;
}

} // namespace platform
