#include "platform/desktop.h"

#include "platform/lock.h"

#include <algorithm>
#include <utility>

namespace platform
{

namespace
{
Mutex desktopLock;
bool isDark GUARDED_BY (desktopLock) = false;

// Never deleted, because threads may ask for the monitors until the process ends.
std::vector<Monitor>& storedMonitors() REQUIRES (desktopLock)
{
    static auto& monitors = *new std::vector<Monitor>;
    return monitors;
}
} // namespace

std::vector<Monitor> listMonitors()
{
    const Lock hold (desktopLock);
    return storedMonitors();
}

bool isDarkTheme()
{
    const Lock hold (desktopLock);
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

    const Lock hold (desktopLock);
    const DesktopChange change{ monitors != storedMonitors(), dark != isDark };
    storedMonitors() = std::move (monitors);
    isDark = dark;
    return change;
}

} // namespace platform
