#include "netmidi/devices/NetMIDIDeviceBase.h"
#include "netmidi/devices/NetMIDIFactoryBase.h"
#include "platform/lock.h"

#include <utility>

// The status text of a device, and the calls of listeners after its changes.

namespace Tr
{

using Tarv::BString;

// --- Status -------------------------------------------------------------------------------------------

const char* NetMIDIDeviceBase::findStatusText() const
{
    if (deleted)
        return "Deleted";
    if (isConnecting())
        return "Connecting...";
    if (isConnected())
        return "Connected";
    if (manual)
        return "Disconnected";
    if (present)
        return "Available";
    return isWanted() ? "Pending" : "Unplugged";
}

void NetMIDIDeviceBase::updateStatus()
{
    const Lock hold (lock);
    updateSighting();
    const BString text = findStatusText();
    if (text == statusText)
        return;
    statusText = text;
    markChanged (shownChanged);
}

BString NetMIDIDeviceBase::acceptCommand() const
{
    return factory == nullptr ? BString() : factory->commandPrefix + "Connect";
}

BString NetMIDIDeviceBase::getStatusText() const
{
    const Lock hold (lock);
    return statusText;
}

// --- Changes ------------------------------------------------------------------------------------------

void NetMIDIDeviceBase::markChanged (int32_t changes)
{
    {
        const Lock hold (lock);
        pendingChanges |= changes;
    }
    changeNotice.changed();
}

void NetMIDIDeviceBase::markShownChanged()
{
    markChanged (exposed ? shownChanged | portsChanged : shownChanged);
}

void NetMIDIDeviceBase::onTimer (Tarv::BTimer* timer)
{
    if (timer != &listenerTimer)
        return;

    // A listener may release the last other pointer to the device.
    if (const auto self = weak_from_this().lock())
        tellChanges();
}

void NetMIDIDeviceBase::tellChanges()
{
    int32_t changes = 0;
    {
        const Lock hold (lock);
        changes = std::exchange (pendingChanges, 0);
    }
    if (changes != 0)
        notifyChanged (changes);
}

void NetMIDIDeviceBase::callListeners (const std::function<void (Listener&)>& function)
{
    listeners.callNewestFirst (function);
    if (factory != nullptr)
        factory->deviceListeners.callNewestFirst (function);
}

void NetMIDIDeviceBase::tellFamily (const ConnectionNotice& notice)
{
    const auto& end = notice.end;
    factory->listeners.callNewestFirst (
        [&] (NetMIDIFactoryBase::Listener& listener)
        {
            if (notice.connected)
                listener.deviceConnected (*factory, *this);
            else
                listener.deviceDisconnected (*factory, *this, end.byPeer, end.reason, end.message);
        });
}

void NetMIDIDeviceBase::notifyChanged (int32_t changes)
{
    std::vector<ConnectionNotice> toTell;
    BString formerName;
    {
        const Lock hold (lock);
        toTell.swap (notices);
        formerName = std::exchange (unconfirmedName, {});
    }
    if (! formerName.isEmpty())
        takeAliasesOf (formerName);

    if (factory != nullptr)
    {
        if (changes & shownChanged)
            factory->notifyChanged ((changes & portsChanged) != 0);
        for (const auto& notice : toTell)
            tellFamily (notice);
    }

    callListeners (
        [&] (Listener& listener)
        {
            if (changes & identityChanged)
                listener.deviceIdentityChanged (*this);
            if (changes & shownChanged)
                listener.deviceChanged (*this);
            for (const auto& [isConnection, end] : toTell)
                if (isConnection)
                    listener.deviceConnected (*this);
                else
                    listener.deviceDisconnected (*this, end.byPeer, end.reason, end.message);
        });

    // The virtual port also depends on the family's state and on requests for the port. These may have
    // changed too.
    if (changes & (wasDisconnected | shownChanged))
        updateExposure();
}

} // namespace Tr
