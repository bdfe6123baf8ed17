#pragma once

#include "foundation/AutoDelete.h"
#include "foundation/BTimer.h"
#include "foundation/ListenerList.h"

#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

namespace Tr
{

// Tells its listeners when devices came or went, and when the display or the colours changed: 200 ms
// after the last of several notices, and once more 4 s later, since devices may need time to start.
// Kinds that the system gives no notices of are repeated every 10 s instead.
//
// Any thread may add and remove listeners. They are called on the thread of the default timers.
class HotplugWatcher : public Tarv::AutoDelete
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
        virtual void onHotplugRepeat (int32_t kind) = 0;

        // The bits that it wants to hear of, asked anew for every notice.
        virtual int32_t getHotplugKinds() = 0;
    };

    static HotplugWatcher* instance();
    static HotplugWatcher* getExisting();

    ~HotplugWatcher() override;

    void addListener (Listener* listener);

    // Waits for a call of this listener on another thread, so hold no lock that it takes.
    void removeListener (Listener* listener);

    // The calls that a listener of these kinds gets when `raised` happened.
    static std::vector<int32_t> callsFor (int32_t listenerKinds, int32_t raised);

    struct Delays // in milliseconds
    {
        int notify = 200;
        int repeat = 4000;
        int polling = 10000;
    };

protected:
    explicit HotplugWatcher (const Delays& delays);

    // Begin and end to raise this kind when it happens. False: the kind is polled. Called without a lock,
    // by any thread that adds or removes a listener.
    virtual bool startWatching (int32_t kind) = 0;
    virtual void stopWatching (int32_t kind) = 0;

    bool isWatchingAny() const;

    // Any thread; returns at once.
    void raise (int32_t kinds);

private:
    // An object of its own, so that the timers may run while a derived class is being destroyed.
    struct TimerListener final : Tarv::BTimer::Listener
    {
        explicit TimerListener (HotplugWatcher& watcher) : owner (watcher) {}

        void onTimer (Tarv::BTimer* timer) override { owner.onTimer (timer); }

        HotplugWatcher& owner;
    };

    void onTimer (const Tarv::BTimer* timer);
    void dispatch (int32_t raised, void (Listener::*operation) (int32_t));
    void listenersChanged();

    Tarv::ListenerList<Listener> listeners;

    mutable std::mutex lock;    // Guards the next three.
    int32_t watchedKinds = 0;   // What any listener wants.
    int32_t unwatchedKinds = 0; // Of these, what must be polled.
    uint32_t changesOfListeners = 0;

    std::atomic<int32_t> pendingNotify{ 0 };
    std::atomic<int32_t> pendingRepeat{ 0 };
    TimerListener timerListener;
    Tarv::BTimer notifyTimer;
    Tarv::BTimer pollingTimer;
    Tarv::BTimer repeatTimer;
};

} // namespace Tr
