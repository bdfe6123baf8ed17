#include "foundation/system/HotplugWatcher.h"

namespace Tr
{

HotplugWatcher::Listener::~Listener() = default;

HotplugWatcher::HotplugWatcher (const Delays& delays) :
    timerListener (*this),
    notifyTimer (&timerListener, delays.notify, false, "HotplugWatcher_Notify"),
    pollingTimer (&timerListener, delays.polling, true, "HotplugWatcher_Polling"),
    repeatTimer (&timerListener, delays.repeat, false, "HotplugWatcher_Repeat")
{
}

HotplugWatcher::~HotplugWatcher() = default;

void HotplugWatcher::addListener (Listener* listener)
{
    if (listener != nullptr && listeners.add (listener))
        listenersChanged();
}

void HotplugWatcher::removeListener (Listener* listener)
{
    if (listener != nullptr && listeners.remove (listener))
        listenersChanged();
}

void HotplugWatcher::listenersChanged()
{
    std::unique_lock hold (lock);
    int32_t started, stopped;
    for (auto seen = ++changesOfListeners;; seen = changesOfListeners)
    {
        hold.unlock();
        int32_t wanted = 0;
        listeners.callOldestFirst ([&] (Listener& listener)
                                   { wanted |= listener.getHotplugKinds() & allKinds; });
        hold.lock();
        if (seen != changesOfListeners)
            continue; // Others came or went while these were asked.

        started = wanted & ~watchedKinds;
        stopped = watchedKinds & ~wanted & ~unwatchedKinds;
        watchedKinds = wanted;
        unwatchedKinds &= wanted;
        break;
    }
    hold.unlock();

    int32_t failed = 0;
    for (int32_t kind = 1; kind < allKinds; kind <<= 1)
    {
        if ((started & kind) != 0 && ! startWatching (kind))
            failed |= kind;
        if ((stopped & kind) != 0)
            stopWatching (kind);
    }

    hold.lock();
    // To say again and again that the computer sleeps or wakes would be wrong.
    unwatchedKinds |= failed & watchedKinds & ~(suspend | resume);
    if (unwatchedKinds != 0)
        pollingTimer.start();
    else
        pollingTimer.stop();
}

bool HotplugWatcher::isWatchingAny() const
{
    const std::lock_guard hold (lock);
    return watchedKinds != 0;
}

void HotplugWatcher::raise (int32_t kinds)
{
    // Every start moves the due time, so that several notices in a row give one call.
    pendingNotify |= kinds;
    notifyTimer.start();
    pendingRepeat |= kinds;
    repeatTimer.start();
}

void HotplugWatcher::onTimer (const Tarv::BTimer* timer)
{
    if (timer == &notifyTimer)
        dispatch (pendingNotify.exchange (0), &Listener::onHotplug);
    else if (timer == &repeatTimer)
        dispatch (pendingRepeat.exchange (0), &Listener::onHotplugRepeat);
    else
    {
        std::unique_lock hold (lock);
        const auto polled = unwatchedKinds;
        hold.unlock();
        dispatch (polled, &Listener::onHotplugRepeat);
    }
}

std::vector<int32_t> HotplugWatcher::callsFor (int32_t listenerKinds, int32_t raised)
{
    listenerKinds &= allKinds;
    const bool isEverything =
        raised == deviceChange || (listenerKinds == allKinds && (raised & allKinds) == allKinds);
    if (isEverything)
        return listenerKinds == 0 ? std::vector<int32_t>() : std::vector<int32_t>{ deviceChange };

    std::vector<int32_t> calls;
    for (int32_t kind = 1; kind < allKinds; kind <<= 1)
        if ((listenerKinds & raised & kind) != 0)
            calls.push_back (kind);
    return calls;
}

void HotplugWatcher::dispatch (int32_t raised, void (Listener::*operation) (int32_t))
{
    listeners.callNewestFirst (
        [&] (Listener& listener)
        {
            const auto calls = callsFor (listener.getHotplugKinds(), raised);
            for (size_t i = 0; i < calls.size(); ++i)
                // It may have left, and be gone, in the call before.
                if (i == 0 || listeners.contains (&listener))
                    (listener.*operation) (calls[i]);
        });
}

} // namespace Tr
