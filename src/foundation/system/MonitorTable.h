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

// What was found when the system was asked for its monitors. Positions count from the primary monitor.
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

// Where the monitors are, counted from the top left corner of the whole desktop. A system that scales
// the program gives it other coordinates than those of the hardware; then there are two lists of the
// same monitors, and points are converted between them.
class MonitorTable
{
public:
    static constexpr int maxMonitors = 8;
    static constexpr int desktop = 8; // The entry for all monitors together.

    struct Monitor
    {
        int32_t x = 0, y = 0, width = 0, height = 0;
        double scale = 1.0;

        bool operator== (const Monitor&) const = default;
    };

    using List = std::array<Monitor, maxMonitors + 1>;

    // An empty table, to be filled before use.
    MonitorTable() = default;

    // From the monitors as the hardware has them, and as the program sees them.
    MonitorTable (MonitorScan hardware, MonitorScan program);

    List physical;
    List logical; // Used only when virtualised.
    bool virtualised = false;
    int count = 0;
    int mainIndex = 0;

    // The list that the program's own coordinates refer to.
    const List& visible() const { return virtualised ? logical : physical; }

    // The first of `count` monitors that holds the point, or -1.
    static int findMonitorIndex (ScreenPoint point, const List& list, int count);

    // A point on a monitor to a point of the desktop. -2 is the main monitor, -1 changes nothing.
    ScreenPoint toScreenPoint (int monitor, ScreenPoint point) const;

    // Both give (-1, -1) for a point outside every monitor when the lists differ.
    ScreenPoint physicalToLogical (int monitor, ScreenPoint point) const;
    ScreenPoint logicalToPhysical (ScreenPoint point) const;
};

} // namespace Tarv
