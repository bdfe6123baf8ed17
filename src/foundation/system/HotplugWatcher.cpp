#include "foundation/system/HotplugWatcher.h"

#include "foundation/AppEvents.h"
#include "foundation/Singleton.h"

namespace Tr
{

static constinit Tarv::Singleton<HotplugWatcher> theWatcher{ "HotplugWatcher" };

HotplugWatcher* HotplugWatcher::instance()
{
    return theWatcher.get();
}

HotplugWatcher* HotplugWatcher::getExisting()
{
    return theWatcher.getExisting();
}

HotplugWatcher::Listener::~Listener() = default;

HotplugWatcher::HotplugWatcher() : HotplugWatcher (Delays{}) {}

HotplugWatcher::HotplugWatcher (const Delays& delays) :
    notifyTimer (this, delays.notify, false, "HotplugWatcher_Notify"),
    pollingTimer (this, delays.polling, true, "HotplugWatcher_Polling"),
    repeatTimer (this, delays.repeat, false, "HotplugWatcher_Repeat")
{
    if (! platform::setSystemListener ([this] (auto notice) { hear (notice); }))
        pollingTimer.start();
}

HotplugWatcher::~HotplugWatcher()
{
    theWatcher.deleted (this);
    platform::setSystemListener (nullptr);
}

void HotplugWatcher::addListener (Listener* listener)
{
    listeners.add (listener);
}

void HotplugWatcher::removeListener (Listener* listener)
{
    listeners.remove (listener);
}

void HotplugWatcher::hear (platform::SystemNotice notice)
{
    switch (notice)
    {
        case platform::SystemNotice::serialPortsChanged:
            raise (deviceChange);
            break;
        case platform::SystemNotice::goesToSleep:
            dispatch (suspend, &Listener::onHotplug);
            break;
        case platform::SystemNotice::isAwake:
            dispatch (resume, &Listener::onHotplug);
            break;
        case platform::SystemNotice::addressesChanged:
            Tarv::AppEvents::sendNetworkChanged();
            break;
    }
}

void HotplugWatcher::desktopChanged (platform::DesktopChange change)
{
    raise ((change.monitors ? displayChange : 0) | (change.colours ? colourScheme : 0));
}

void HotplugWatcher::raise (int32_t kinds)
{
    if (kinds == 0)
        return;

    // Each start postpones the call, so that several changes in a row cause only one.
    pendingNotify |= kinds;
    notifyTimer.start();
    pendingRepeat |= kinds;
    repeatTimer.start();
}

void HotplugWatcher::onTimer (Tarv::BTimer* timer)
{
    if (timer == &notifyTimer)
        dispatch (pendingNotify.exchange (0), &Listener::onHotplug);
    else if (timer == &repeatTimer)
        dispatch (pendingRepeat.exchange (0), &Listener::onHotplugRepeat);
    else
        dispatch (midiDevices | serialPorts, &Listener::onHotplugRepeat);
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
                // The previous call may have removed and deleted the listener.
                if (i == 0 || listeners.contains (&listener))
                    (listener.*operation) (calls[i]);
        });
}

} // namespace Tr
