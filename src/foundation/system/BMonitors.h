#pragma once

#include "foundation/AutoDelete.h"
#include "foundation/ListenerList.h"
#include "foundation/system/MonitorTable.h"
#include "platform/lock.h"

#include <memory>

namespace Tarv
{

// The monitors of the computer. They are read again after every change. Thread-safe. Not used yet.
class BMonitors : public AutoDelete
{
public:
    using Monitor = MonitorTable::Monitor;

    // Called on the thread of the default timers.
    class Listener
    {
    public:
        virtual ~Listener();
        virtual void onMonitorsChanged() = 0;
    };

    static BMonitors* getInstance();
    static BMonitors* getExisting();

    BMonitors();
    ~BMonitors() override;

    void addListener (Listener* listener);
    void removeListener (Listener* listener);

    // Reads the monitors now. The functions below do this if needed.
    void update();

    Monitor getDesktopBounds();
    Monitor getMainMonitor();

    // See MonitorTable.
    int monitorAt (ScreenPoint point);
    ScreenPoint toScreenPoint (int monitor, ScreenPoint point);
    ScreenPoint physicalToLogical (int monitor, ScreenPoint point);
    ScreenPoint logicalToPhysical (ScreenPoint point);

private:
    class DisplayChangeNotifier;

    MonitorTable getTable();
    MonitorTable readTable();
    void displayChanged();

    Mutex lock;
    // Its `count` is 0 if the monitors must be read before the next use.
    MonitorTable table GUARDED_BY (lock);
    std::unique_ptr<DisplayChangeNotifier> notifier GUARDED_BY (lock); // created by the first reading

    ListenerList<Listener> listeners;
};

} // namespace Tarv
