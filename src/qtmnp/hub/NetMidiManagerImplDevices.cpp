#include "midi/ports/MidiManager.h"
#include "midi/ports/TypeCodes.h"
#include "qtmnp/hub/NetMidiDevPorts.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

// The devices of connected peers, and how their ports come and go. Sessions only join and leave; everything
// else is done on the thread for devices, one update after the other.

namespace Tr
{

using Tarv::BString;

// --- The devices --------------------------------------------------------------------------------------

NetMidiManagerImpl::Devices NetMidiManagerImpl::getDevices (bool activeOnly) const
{
    const std::lock_guard hold (devicesLock);
    Devices result;
    std::copy_if (devices.begin(), devices.end(), std::back_inserter (result),
                  [&] (const auto& device) { return ! activeOnly || device->isActive(); });
    return result;
}

std::shared_ptr<NetMidiDev> NetMidiManagerImpl::findDevice (const BString& name) const
{
    std::shared_ptr<NetMidiDev> found;
    for (const auto& device : getDevices (false))
        if (device->getPeer().identity.name.equals (name, true) && (found == nullptr || device->isActive()))
            found = device;
    return found;
}

std::shared_ptr<NetMidiDev> NetMidiManagerImpl::findDeviceById (const BString& portId) const
{
    for (const auto& device : getDevices (false))
        if (device->portId() == portId)
            return device;
    return nullptr;
}

std::shared_ptr<NetMidiDev> NetMidiManagerImpl::getOrCreateDevice (const NetMidiDev::Peer& peer)
{
    const std::lock_guard hold (devicesLock);
    for (const auto& device : devices)
        if (device->getPeer().identity.name.equals (peer.identity.name, true))
            return device;
    devices.push_back (std::make_shared<NetMidiDev> (*this, peer));
    return devices.back();
}

bool NetMidiManagerImpl::hasDevices() const
{
    return ! getDevices (true).empty();
}

void NetMidiManagerImpl::visitDevices (const IdentityVisitor& visitor) const
{
    for (const auto& device : getDevices (true))
        visitor (device->getPeer().identity);
}

bool NetMidiManagerImpl::isDeviceActive (const NetMidiIdentity& peer) const
{
    const auto active = getDevices (true);
    return std::any_of (active.begin(), active.end(),
                        [&] (const auto& device) { return device->getPeer().identity.isSameDevice (peer); });
}

bool NetMidiManagerImpl::isDeviceActiveByName (const BString& name) const
{
    NetMidiIdentity nameOnly;
    nameOnly.name = name;
    return isDeviceActive (findDirectoryIdentity (name).value_or (nameOnly));
}

int NetMidiManagerImpl::visitDevicePorts (const PortVisitor& visitor, const NetMidiIdentity* filter,
                                          bool networkPorts, bool virtualPorts) const
{
    int count = 0;
    const auto visit = [&] (const NetMidiDev::Entries& entries)
    {
        if (! entries)
            return;
        visitor (*entries.input, *entries.output);
        count += 2;
    };
    for (const auto& device : getDevices (true))
    {
        if (filter != nullptr && ! device->getPeer().identity.isSameDevice (*filter))
            continue;
        if (networkPorts)
            visit (device->findOwnPorts());
        if (virtualPorts)
            visit (device->findVirtualPorts());
    }
    return count;
}

// --- Port family --------------------------------------------------------------------------------------

int32_t NetMidiManagerImpl::typeCode() const
{
    return TypeCode::NCTQ;
}

BString NetMidiManagerImpl::typeName (bool isInput) const
{
    return isInput ? "NetMIDI Input" : "NetMIDI Output";
}

BString NetMidiManagerImpl::familyName() const
{
    return "NetMIDI";
}

void NetMidiManagerImpl::enumerate (bool isInput, Descriptors& list)
{
    list.clear();
    for (const auto& device : getDevices (true))
        list.add (new MidiDeviceDescriptor (this, isInput, device->number,
                                            (isInput ? "From " : "To ") + device->getPeer().identity.name,
                                            device->numberText(), device->portId(), {}, "Tarv Software"));
}

std::unique_ptr<MidiDeviceBase> NetMidiManagerImpl::createPort (const MidiDeviceDescriptor& descriptor)
{
    if (descriptor.isInput)
        return std::make_unique<NetMidiDevInput> (descriptor.clone(), *this);
    return std::make_unique<NetMidiDevOutput> (descriptor.clone(), *this);
}

void NetMidiManagerImpl::askForRefresh()
{
    portsChanged();
    if (auto* midiManager = MidiManager::getExisting())
        midiManager->scheduleRefresh (20);
}

// --- Updates ------------------------------------------------------------------------------------------

void NetMidiManagerImpl::joinDevice (TCP_MIDI_Transceiver& session, const NetMidiDev::Peer& peer)
{
    if (const auto device = std::dynamic_pointer_cast<NetMidiDev> (session.getPort()))
    {
        device->join (session.shared_from_this(), peer);
        queueDeviceUpdate (device);
    }
}

void NetMidiManagerImpl::queueDeviceUpdate (const std::shared_ptr<NetMidiDev>& device)
{
    portsChanged();
    {
        const std::lock_guard hold (devicesLock);
        if (std::none_of (updates.begin(), updates.end(),
                          [&] (const DeviceUpdate& update) { return update.device == device; }))
            updates.push_back ({ device, {} });
    }
    updateTimer.start();
}

// Ports appear and vanish with refreshes of the MIDI manager, so each of them may end what is left to do.
void NetMidiManagerImpl::listChanged()
{
    updateTimer.start();
}

void NetMidiManagerImpl::processDeviceUpdates()
{
    std::vector<DeviceUpdate> now, left;
    {
        const std::lock_guard hold (devicesLock);
        now.swap (updates);
    }
    for (auto& update : now)
        if (! updateDevice (update))
            left.push_back (std::move (update));
    if (left.empty())
        return;

    {
        // A device that has changed meanwhile is in the queue again.
        const std::lock_guard hold (devicesLock);
        std::erase_if (updates,
                       [&] (const DeviceUpdate& newer)
                       {
                           return std::any_of (left.begin(), left.end(),
                                               [&] (const DeviceUpdate& update)
                                               { return update.device == newer.device; });
                       });
        std::move (left.begin(), left.end(), std::back_inserter (updates));
    }
    askForRefresh();
}

// False when the ports are not yet as they have to be.
bool NetMidiManagerImpl::updateDevice (DeviceUpdate& update)
{
    auto& device = *update.device;
    if (const auto end = device.takeEnd())
    {
        update.end = end;
        releaseDevice (device, *end);
    }

    const auto ports = device.findOwnPorts();
    if (device.isActive())
    {
        if (! ports.areBothPresent())
            return false;
        reportPorts (device);
        return true;
    }
    if (ports.isAnyPresent())
        return false;
    if (update.end)
        reportEnd (device, *update.end);
    return true;
}

// A peer that is back already keeps its routes and virtual ports.
void NetMidiManagerImpl::releaseDevice (NetMidiDev& device, const NetMidiDev::End& end)
{
    const bool hadRoutes = ! device.isActive() && device.removeRoutes();
    if (hadRoutes && ! keepsVirtualPorts (end.isPending))
        for (int i = 0; i < 10 && ! shuttingDown; ++i) // MIDI that is under way gets half a second.
            std::this_thread::sleep_for (std::chrono::milliseconds (50));
    releaseDevicePorts (end.peer, end.isPending);
}

void NetMidiManagerImpl::reportPorts (NetMidiDev& device)
{
    const auto peer = device.getPeer();
    device.setVirtualPortName (makeDeviceName (peer));
    device.addVirtualPorts();
    if (const auto ports = device.findOwnPorts())
        connectionListeners.callOldestFirst (
            [&] (NetMidiConnectionListener& told)
            { told.devicePortsReady (peer.identity, peer.kind, *ports.input, *ports.output); });
    startAlertTimer();
    device.startSetup();
}

void NetMidiManagerImpl::reportEnd (NetMidiDev& device, const NetMidiDev::End& end)
{
    const auto& peer = end.peer;
    if (const auto ports = device.findOwnPorts())
        connectionListeners.callOldestFirst (
            [&] (NetMidiConnectionListener& told) {
                told.deviceDisconnected (peer.identity, peer.kind, end.code, end.reason, *ports.input,
                                         *ports.output);
            });

    if (peer.kind == ConnectionKind::incoming)
        notifyConnectionState (peer, server.sessionStateByName (peer.identity.name));
    else
    {
        const auto client = findClientByTarget (peer.identity.name);
        notifyConnectionState (peer, client == nullptr ? SessionState::idle : client->getSessionState());
    }
}

} // namespace Tr
