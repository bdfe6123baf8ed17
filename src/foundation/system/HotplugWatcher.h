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

// Calls its listeners when devices were added or removed, and when the display or the colours have changed.
// `onHotplug` is called 200 ms after the last of several changes. `onHotplugRepeat` follows 4 s after the
// last change, because devices may need time to start. If the system doesn't report devices,
// `onHotplugRepeat` is called for them every 10 s.
//
// When the computer goes to sleep or wakes up, listeners are called at once, and only once. The computer
// doesn't sleep until the listeners have returned, but waits 5 s at most.
//
// Listeners can be added and removed on any thread. They are called on the thread of the default timers, but
// for `suspend` and `resume` on the thread "System".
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
        deviceChange = -1 // one call that stands for every kind
    };

    class Listener
    {
    public:
        virtual ~Listener();

        // `kind` is one bit or deviceChange.
        virtual void onHotplug (int32_t kind) = 0;

        virtual void onHotplugRepeat (int32_t /*kind*/) {}

        // Returns the bits of the kinds that the listener wants. Called again for every change.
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

    // Create only one at a time, because the system reports only to the last one.
    HotplugWatcher();
    explicit HotplugWatcher (const Delays& delays);
    ~HotplugWatcher() override;

    void addListener (Listener* listener);

    // Waits for a call of this listener on another thread, so hold no lock that it takes.
    void removeListener (Listener* listener);

    // Call this when the desktop reports a change. Thread-safe; returns at once.
    void desktopChanged (platform::DesktopChange change);

    // Returns the calls that a listener for these kinds gets after the changes `raised`.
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
