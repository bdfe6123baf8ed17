#include "foundation/system/BMonitors.h"

#include "foundation/Singleton.h"
#include "foundation/system/HotplugWatcher.h"
#include "platform/desktop.h"
#include "platform/lock.h"

namespace Tarv
{

static constinit Singleton<BMonitors> theMonitors{ "BScreen" };

BMonitors* BMonitors::getInstance()
{
    return theMonitors.get();
}

BMonitors* BMonitors::getExisting()
{
    return theMonitors.getExisting();
}

BMonitors::Listener::~Listener() = default;

class BMonitors::DisplayChangeNotifier final : public Tr::HotplugWatcher::Listener
{
public:
    explicit DisplayChangeNotifier (BMonitors& monitors) : owner (monitors) {}

    ~DisplayChangeNotifier() override
    {
        if (auto* watcher = Tr::HotplugWatcher::getExisting())
            watcher->removeListener (this);
    }

    // Ignores the kind, because one call stands for several kinds if a docking station adds a monitor and
    // serial ports.
    void onHotplug (int32_t) override { owner.displayChanged(); }

    void onHotplugRepeat (int32_t) override {}

    int32_t getHotplugKinds() override { return Tr::HotplugWatcher::displayChange; }

private:
    BMonitors& owner;
};

BMonitors::BMonitors() = default;

BMonitors::~BMonitors()
{
    theMonitors.deleted (this);
    notifier.reset();
}

void BMonitors::addListener (Listener* listener)
{
    listeners.add (listener);
}

void BMonitors::removeListener (Listener* listener)
{
    listeners.remove (listener);
}

static MonitorTable readMonitors()
{
    MonitorScan scan;
    for (const auto& monitor : platform::listMonitors())
    {
        if (monitor.width <= 0 || monitor.height <= 0)
            continue;
        if (monitor.primary)
            scan.primary = static_cast<int> (scan.monitors.size());
        scan.monitors.push_back (
            { monitor.x, monitor.y, monitor.x + monitor.width, monitor.y + monitor.height,
              monitor.scale >= 0.5 && monitor.scale < 10 ? monitor.scale : 1.0, monitor.name });
    }

    // Here the program's coordinates are those of the hardware.
    return { scan, scan };
}

void BMonitors::update()
{
    readTable();
}

MonitorTable BMonitors::readTable()
{
    DisplayChangeNotifier* added = nullptr;
    {
        const Lock hold (lock);
        if (notifier == nullptr)
        {
            notifier = std::make_unique<DisplayChangeNotifier> (*this);
            added = notifier.get();
        }
    }

    // Added before the monitors are read, so that no change is missed.
    if (added != nullptr)
        Tr::HotplugWatcher::instance()->addListener (added);

    const Lock hold (lock);
    return table = readMonitors();
}

MonitorTable BMonitors::getTable()
{
    {
        const Lock hold (lock);
        if (table.count > 0)
            return table;
    }
    return readTable();
}

void BMonitors::displayChanged()
{
    {
        const Lock hold (lock);
        table.count = 0;
    }
    listeners.callNewestFirst ([] (Listener& listener) { listener.onMonitorsChanged(); });
}

BMonitors::Monitor BMonitors::getDesktopBounds()
{
    return getTable().visible()[MonitorTable::desktop];
}

BMonitors::Monitor BMonitors::getMainMonitor()
{
    const auto now = getTable();
    return now.physical[static_cast<size_t> (now.mainIndex)];
}

int BMonitors::monitorAt (ScreenPoint point)
{
    const auto now = getTable();
    return MonitorTable::findMonitorIndex (point, now.visible(), now.count);
}

ScreenPoint BMonitors::toScreenPoint (int monitor, ScreenPoint point)
{
    return getTable().toScreenPoint (monitor, point);
}

ScreenPoint BMonitors::physicalToLogical (int monitor, ScreenPoint point)
{
    return getTable().physicalToLogical (monitor, point);
}

ScreenPoint BMonitors::logicalToPhysical (ScreenPoint point)
{
    return getTable().logicalToPhysical (point);
}

} // namespace Tarv
