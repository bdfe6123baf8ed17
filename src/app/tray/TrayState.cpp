#include "app/tray/TrayState.h"

#include "netmidi/devices/NetMIDIFactoryBase.h"
#include "netmidi/mixer/AHMIDIFactory.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

#include <algorithm>

static TrayState stateOf (const Tr::NetMidiManagerImpl& hub)
{
    if (hub.isAnyPasswordRequested() || hub.hasWaitingSession())
        return TrayState::waitingForUser;
    if (hub.isAnyClientConnecting())
        return TrayState::connecting;
    return hub.hasDevices() ? TrayState::connected : TrayState::idle;
}

static TrayState stateOf (const Tr::NetMIDIFactoryBase& family)
{
    const bool isMixer = &family == Tr::AHMIDIFactory::getExisting(); // mixers accept every connection
    if (! isMixer && family.hasIncomingPendingDevice())
        return TrayState::waitingForUser;
    if (! isMixer && family.hasOutgoingPendingDevice())
        return TrayState::connecting;
    return family.hasConnectedDevice() ? TrayState::connected : TrayState::idle;
}

TrayState currentTrayState()
{
    const auto* hub = Tr::NetMidiManagerImpl::getExisting();
    auto state = hub != nullptr ? stateOf (*hub) : TrayState::idle;
    Tr::NetMIDIFactoryBase::families().callOldestFirst ([&] (const Tr::NetMIDIFactoryBase& family)
                                                        { state = std::max (state, stateOf (family)); });
    return state;
}
