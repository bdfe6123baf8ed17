#pragma once

#include <string>
#include <vector>

// What the desktop looks like: its monitors and its colours. The program's window toolkit knows it and
// stores it here, where any thread may ask.
namespace platform
{

struct Monitor
{
    int x = 0, y = 0, width = 0, height = 0; // Pixels; the primary monitor is at (0, 0).
    double scale = 1.0;
    bool primary = false;
    std::string name;

    bool operator== (const Monitor&) const = default;
};

// Empty without a display.
std::vector<Monitor> listMonitors();

// The desktop's choice for applications; false when unknown.
bool isDarkTheme();

struct DesktopChange
{
    bool monitors = false, colours = false;
};

// Keeps both and says what is new. The monitors may come with any origin; without a primary one the first is
// taken for it.
DesktopChange storeDesktop (std::vector<Monitor> monitors, bool dark);

} // namespace platform
