#include "foundation/system/BMonitors.h"

#include "foundation/system/DarkMode.h"
#include "foundation/system/HotplugWatcher.h"
#include "platform/desktop.h"
#include "support/EventQueue.h"
#include "support/PseudoTerminal.h"

#include <gtest/gtest.h>

using namespace Tarv;
using Monitor = BMonitors::Monitor;
using Found = MonitorScan::Found;

namespace Tarv
{
void PrintTo (const Monitor& m, std::ostream* out)
{
    *out << m.x << ',' << m.y << ' ' << m.width << 'x' << m.height << " *" << m.scale;
}
} // namespace Tarv

TEST (BMonitors, scansBecomeLists)
{
    struct Case
    {
        const char* name;
        MonitorScan hardware, program;
        // The last element is the whole desktop. If `logical` is empty, the desktop isn't virtualised.
        std::vector<Monitor> physical, logical;
    };

    const Found full{ 0, 0, 1920, 1080, 1.0, "A" };
    const Found left{ -1280, 56, 0, 1080, 1.0, "B" };
    const Found scaled{ 0, 0, 1280, 720, 1.0, "a" };
    for (const auto& [name, hardware, program, physical, logical] : {
             Case{ "one",
                   { { full }, -1 },
                   { { full }, -1 },
                   { { 0, 0, 1920, 1080 }, { 0, 0, 1920, 1080 } },
                   {} },
             { "primary is second, the other to its left",
               { { left, full }, 1 },
               { { full, left }, 0 },
               { { 1280, 0, 1920, 1080 }, { 0, 56, 1280, 1024 }, { 0, 0, 3200, 1080 } },
               {} },
             { "the scale comes from what the program sees",
               { { full }, 0 },
               { { { 0, 0, 1920, 1080, 1.5, "A" } }, 0 },
               { { 0, 0, 1920, 1080, 1.5 }, { 0, 0, 1920, 1080, 1.5 } },
               {} },
             { "the program is scaled by 150 %",
               { { left, full }, 1 },
               { { scaled, { -854, 37, 0, 720, 1.25, "b" } }, 0 },
               { { 1280, 0, 1920, 1080 }, { 0, 56, 1280, 1024, 1.25 }, { 0, 0, 3200, 1080 } },
               { { 854, 0, 1280, 720 }, { 0, 37, 854, 683 }, { 0, 0, 2134, 720 } } },
             { "hardware without a primary",
               { { left, full }, -1 },
               { { full }, 0 },
               { { 0, 0, 1920, 1080 }, { 0, 0, 1920, 1080 } },
               {} },
             { "none", {}, {}, { { 0, 0, 0, 0 }, { 0, 0, 0, 0 } }, {} },
         })
    {
        SCOPED_TRACE (name);
        const MonitorTable table (hardware, program);
        ASSERT_EQ (table.count, static_cast<int> (physical.size()) - 1);
        EXPECT_EQ (table.virtualised, ! logical.empty());
        const auto place = [&] (size_t i)
        { return i + 1 < physical.size() ? i : size_t{ MonitorTable::desktop }; };
        for (size_t i = 0; i < physical.size(); ++i)
            EXPECT_EQ (table.physical[place (i)], physical[i]);
        for (size_t i = 0; i < logical.size(); ++i)
            EXPECT_EQ (table.logical[place (i)], logical[i]);
    }

    // Monitors that don't fit into the table are left out.
    MonitorScan many{ std::vector<Found> (12, full), 0 };
    EXPECT_EQ (MonitorTable (many, many).count, 8);
}

TEST (BMonitors, pointsAreConvertedThereAndBack)
{
    const MonitorScan hardware{ { { 0, 0, 3000, 2000, 1.0, "A" } }, 0 };
    const MonitorTable scaled (hardware, { { { 0, 0, 2000, 1333, 1.0, "A" } }, 0 });
    EXPECT_EQ (scaled.logicalToPhysical ({ 1000, 666 }), (ScreenPoint{ 1500, 1000 }));
    EXPECT_EQ (scaled.physicalToLogical (0, { 1500, 1000 }), (ScreenPoint{ 1000, 666 }));
    EXPECT_EQ (scaled.logicalToPhysical ({ 2000, 0 }), (ScreenPoint{ -1, -1 }));
    EXPECT_EQ (scaled.physicalToLogical (-1, { 0, 2000 }), (ScreenPoint{ -1, -1 }));

    const MonitorScan two{ { { 0, 0, 1920, 1080, 1.0, "A" }, { -1280, 0, 0, 1024, 1.0, "B" } }, 0 };
    const MonitorTable plain (two, two);
    EXPECT_EQ (plain.toScreenPoint (-2, { 5, 6 }), (ScreenPoint{ 1285, 6 }));
    EXPECT_EQ (plain.toScreenPoint (-1, { 5, 6 }), (ScreenPoint{ 5, 6 }));
    EXPECT_EQ (plain.toScreenPoint (1, { 5, 6 }), (ScreenPoint{ 5, 6 }));
    EXPECT_EQ (plain.toScreenPoint (7, { 5, 6 }), (ScreenPoint{ 1285, 6 }));
    EXPECT_EQ (plain.logicalToPhysical ({ -5, 0 }), (ScreenPoint{ 1275, 0 }));
    EXPECT_EQ (plain.findMonitorIndex ({ 1279, 1023 }, plain.physical, 2), 1);
    EXPECT_EQ (plain.findMonitorIndex ({ 1280, 1023 }, plain.physical, 2), 0);
    EXPECT_EQ (plain.findMonitorIndex ({ 0, 1024 }, plain.physical, 2), -1);
    EXPECT_EQ (plain.findMonitorIndex ({ 0, 0 }, plain.physical, 0), -1);
}

TEST (BMonitors, followTheDesktop)
{
    struct Listener : BMonitors::Listener
    {
        void onMonitorsChanged() override { events.add ("changed"); }

        support::EventQueue events;
    } listener;

    PseudoTerminal port;
    EXPECT_EQ (BMonitors::getExisting(), nullptr);
    auto* monitors = BMonitors::getInstance();
    monitors->addListener (&listener);
    EXPECT_EQ (monitors->getDesktopBounds(), (Monitor{ 0, 0, 0, 0, 1.0 }));

    Tr::HotplugWatcher::instance()->desktopChanged (platform::storeDesktop (
        { { 0, 0, 800, 600, 0.3, false, "B" }, { 800, 0, 3840, 2160, 2.0, true, "A" } }, true));
    port.unplug(); // A docking station has monitors and serial ports.
    EXPECT_EQ (listener.events.next(), "changed");
    EXPECT_EQ (monitors->getMainMonitor(), (Monitor{ 800, 0, 3840, 2160, 2.0 }));
    EXPECT_EQ (monitors->getDesktopBounds(), (Monitor{ 0, 0, 4640, 2160, 2.0 }));
    EXPECT_EQ (monitors->monitorAt ({ 799, 0 }), 1);
    EXPECT_EQ (monitors->monitorAt ({ 799, 600 }), -1);
    EXPECT_EQ (monitors->physicalToLogical (0, { 1, 2 }), (ScreenPoint{ 801, 2 }));
    EXPECT_TRUE (isSystemDarkMode());

    monitors->removeListener (&listener);
    AutoDelete::deleteAll();
    EXPECT_EQ (BMonitors::getExisting(), nullptr);
}
