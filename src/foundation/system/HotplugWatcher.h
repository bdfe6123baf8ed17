#pragma once

#include "foundation/AutoDelete.h"
#include "foundation/BTimer.h"
#include "foundation/ListenerList.h"
#include "platform/desktop.h"
#include "platform/system_notices.h"

#include <atomic>
#include <cstdint>
#include <vector>

namespace Tr
{

// Tells its listeners when devices came or went, and when the display or the colours changed: 200 ms
// after the last of several notices, and once more 4 s later, since devices may need time to start.
// Where the system tells of no devices, they are repeated every 10 s instead.
//
// That the computer goes to sleep, or is awake, it tells at once and only once. The computer sleeps no sooner
// than the listeners have returned, but waits 5 s at most.
//
// Any thread may add and remove listeners. They are called on the thread of the default timers, for
// `suspend` and `resume` on the thread "System".
class HotplugWatcher final : public Tarv::AutoDelete, private Tarv::BTimer::Listener
{
public:
    enum Kind : int32_t
    {
        midiDevices = 0x001,
        serialPorts = 0x002,
        displayChange = 0x020,
        colourScheme = 0x040,
        suspend = 0x080,
        resume = 0x100,
        allKinds = 0x1FF,
        deviceChange = -1 // One call that stands for every kind.
    };

    class Listener
    {
    public:
        virtual ~Listener();

        // `kind` is one bit or deviceChange.
        virtual void onHotplug (int32_t kind) = 0;

        virtual void onHotplugRepeat (int32_t /*kind*/) {}

        // The bits that it wants to hear of, asked anew for every notice.
        virtual int32_t getHotplugKinds() = 0;
    };

    struct Delays // in milliseconds
    {
        int notify = 200;
        int repeat = 4000;
        int polling = 10000;
    };

    static HotplugWatcher* instance();
    static HotplugWatcher* getExisting();

    // There is only one at a time: the system tells the last.
    HotplugWatcher();
    explicit HotplugWatcher (const Delays& delays);
    ~HotplugWatcher() override;

    void addListener (Listener* listener);

    // Waits for a call of this listener on another thread, so hold no lock that it takes.
    void removeListener (Listener* listener);

    // For whoever knows the desktop. Any thread; returns at once.
    void desktopChanged (platform::DesktopChange change);

    // The calls that a listener of these kinds gets when `raised` happened.
    static std::vector<int32_t> callsFor (int32_t listenerKinds, int32_t raised);

private:
    void hear (platform::SystemNotice notice);
    void raise (int32_t kinds);
    void onTimer (Tarv::BTimer* timer) override;
    void dispatch (int32_t raised, void (Listener::*operation) (int32_t));

    Tarv::ListenerList<Listener> listeners;
    std::atomic<int32_t> pendingNotify{ 0 };
    std::atomic<int32_t> pendingRepeat{ 0 };
    Tarv::BTimer notifyTimer;
    Tarv::BTimer pollingTimer;
    Tarv::BTimer repeatTimer;
};

} // namespace Tr
