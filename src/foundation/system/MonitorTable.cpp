#include "foundation/system/MonitorTable.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace Tarv
{

using Found = MonitorScan::Found;

static bool sameRectangle (const Found& a, const Found& b)
{
    return std::tie (a.left, a.top, a.right, a.bottom) == std::tie (b.left, b.top, b.right, b.bottom);
}

// Removes monitors that don't fit into a table.
static void limit (MonitorScan& scan)
{
    if (scan.monitors.size() > MonitorTable::maxMonitors)
        scan.monitors.resize (MonitorTable::maxMonitors);
    if (scan.primary >= static_cast<int> (scan.monitors.size()))
        scan.primary = -1;
    if (scan.monitors.size() == 1)
        scan.primary = 0;
}

// Sorts the monitors of `program` in the order of `hardware`. Each monitor in `hardware` gets the scale of
// its partner. Returns true if the position of any monitor differs.
static bool pairUp (std::vector<Found>& hardware, std::vector<Found>& program)
{
    bool differs = false;
    program.resize (std::max (program.size(), hardware.size()));
    for (size_t i = 0; i < hardware.size(); ++i)
    {
        const auto start = program.begin() + static_cast<std::ptrdiff_t> (i);
        const auto partner = std::find_if (start, program.end(),
                                           [&] (const auto& candidate)
                                           { return candidate.device.equals (hardware[i].device, true); });
        if (partner != program.end())
        {
            hardware[i].scale = partner->scale;
            std::iter_swap (start, partner);
            differs = differs || ! sameRectangle (hardware[i], program[i]);
        }
        else
            program.push_back (std::exchange (program[i], hardware[i]));
    }
    program.resize (hardware.size());
    return differs;
}

static MonitorTable::List layOut (const std::vector<Found>& monitors)
{
    int32_t left = 0, top = 0; // never to the right of the primary monitor or below it
    Found box;
    for (const auto& m : monitors)
    {
        left = std::min (left, m.left);
        top = std::min (top, m.top);
        if (m.right <= m.left || m.bottom <= m.top)
            continue;
        if (box.right <= box.left)
            box = m;
        box.left = std::min (box.left, m.left);
        box.top = std::min (box.top, m.top);
        box.right = std::max (box.right, m.right);
        box.bottom = std::max (box.bottom, m.bottom);
    }

    MonitorTable::List list;
    for (size_t i = 0; i < monitors.size(); ++i)
    {
        const auto& m = monitors[i];
        list[i] = { m.left - left, m.top - top, m.right - m.left, m.bottom - m.top,
                    m.scale == 0 ? 1.0 : m.scale };
    }
    list[MonitorTable::desktop] = { 0, 0, box.right - box.left, box.bottom - box.top, list[0].scale };
    return list;
}

MonitorTable::MonitorTable (MonitorScan hardware, MonitorScan program)
{
    limit (hardware);
    limit (program);
    if (hardware.monitors.empty() || hardware.primary < 0)
        hardware = std::move (program);
    else if (! program.monitors.empty())
        virtualised = pairUp (hardware.monitors, program.monitors);

    // If there is no usable monitor, the table gets one of size 0, so that it counts as filled.
    if (hardware.monitors.empty() || hardware.primary < 0)
    {
        hardware.monitors.assign (1, {});
        hardware.primary = 0;
    }

    std::swap (hardware.monitors[0], hardware.monitors[static_cast<size_t> (hardware.primary)]);
    physical = layOut (hardware.monitors);
    if (virtualised)
    {
        std::swap (program.monitors[0], program.monitors[static_cast<size_t> (hardware.primary)]);
        for (auto& monitor : program.monitors)
            monitor.scale = 1.0;
        logical = layOut (program.monitors);
    }
    count = static_cast<int> (hardware.monitors.size());
}

int MonitorTable::findMonitorIndex (ScreenPoint point, const List& list, int count)
{
    for (int i = 0; i < count; ++i)
    {
        const auto& m = list[static_cast<size_t> (i)];
        if (point.x >= m.x && int64_t{ point.x } < int64_t{ m.x } + m.width && point.y >= m.y
            && int64_t{ point.y } < int64_t{ m.y } + m.height)
            return i;
    }
    return -1;
}

ScreenPoint MonitorTable::toScreenPoint (int monitor, ScreenPoint point) const
{
    if (monitor == -2)
        monitor = mainIndex;
    if (monitor < 0)
        return point;

    const auto& m = physical[static_cast<size_t> (monitor < count ? monitor : 0)];
    return { point.x + m.x, point.y + m.y };
}

// Rounds to the nearest point of the other list.
static int32_t scale (int32_t value, int32_t to, int32_t from)
{
    return from == 0 ? 0 : static_cast<int32_t> ((int64_t{ value } * to + to / 2) / from);
}

ScreenPoint MonitorTable::physicalToLogical (int monitor, ScreenPoint point) const
{
    point = toScreenPoint (monitor, point);
    if (! virtualised)
        return point;

    const int index = findMonitorIndex (point, physical, count);
    if (index < 0)
        return { -1, -1 };

    const auto& from = physical[static_cast<size_t> (index)];
    const auto& to = logical[static_cast<size_t> (index)];
    return { to.x + scale (point.x - from.x, to.width, from.width),
             to.y + scale (point.y - from.y, to.height, from.height) };
}

ScreenPoint MonitorTable::logicalToPhysical (ScreenPoint point) const
{
    if (! virtualised)
        return toScreenPoint (0, point);

    point = { point.x + logical[0].x, point.y + logical[0].y };
    const int index = findMonitorIndex (point, logical, count);
    if (index < 0)
        return { -1, -1 };

    const auto& from = logical[static_cast<size_t> (index)];
    const auto& to = physical[static_cast<size_t> (index)];
    return toScreenPoint (index, { scale (point.x - from.x, to.width, from.width),
                                   scale (point.y - from.y, to.height, from.height) });
}

} // namespace Tarv
