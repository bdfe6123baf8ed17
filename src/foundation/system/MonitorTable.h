#pragma once

#include "foundation/BString.h"

#include <array>
#include <cstdint>
#include <vector>

namespace Tarv
{

struct ScreenPoint
{
    int32_t x = 0;
    int32_t y = 0;

    bool operator== (const ScreenPoint&) const = default;
};

// The monitors that the system reported. Positions count from the primary monitor.
struct MonitorScan
{
    struct Found
    {
        int32_t left = 0, top = 0, right = 0, bottom = 0;
        double scale = 1.0;
        BString device;
    };

    std::vector<Found> monitors;
    int primary = -1; // -1: unknown
};

// The positions of the monitors, counted from the top left corner of the whole desktop. If the system scales
// the program, the program's coordinates differ from those of the hardware. Then there are two lists of the
// same monitors, and points are converted between them.
class MonitorTable
{
public:
    static constexpr int maxMonitors = 8;
    static constexpr int desktop = 8; // the index for all monitors together

    struct Monitor
    {
        int32_t x = 0, y = 0, width = 0, height = 0;
        double scale = 1.0;

        bool operator== (const Monitor&) const = default;
    };

    using List = std::array<Monitor, maxMonitors + 1>;

    // An empty table, to be filled before use.
    MonitorTable() = default;

    // `hardware` has the monitors in the coordinates of the hardware, `program` in those of the program.
    MonitorTable (MonitorScan hardware, MonitorScan program);

    List physical;
    List logical; // used only if `virtualised` is true
    bool virtualised = false;
    int count = 0;
    int mainIndex = 0;

    // The list in the program's own coordinates.
    const List& visible() const { return virtualised ? logical : physical; }

    // Returns the first of `count` monitors that contains the point, or -1.
    static int findMonitorIndex (ScreenPoint point, const List& list, int count);

    // Converts a point on a monitor to a point on the desktop. -2 stands for the main monitor; -1 leaves the
    // point unchanged.
    ScreenPoint toScreenPoint (int monitor, ScreenPoint point) const;

    // If there are two lists, both return (-1, -1) for a point outside every monitor.
    ScreenPoint physicalToLogical (int monitor, ScreenPoint point) const;
    ScreenPoint logicalToPhysical (ScreenPoint point) const;
};

} // namespace Tarv
