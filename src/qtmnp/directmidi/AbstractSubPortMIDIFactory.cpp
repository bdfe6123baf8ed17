#include "qtmnp/directmidi/AbstractSubPortMIDIFactory.h"

#include "midi/ports/MidiManager.h"
#include "midi/ports/TypeCodes.h"
#include "platform/lock.h"
#include "qtmnp/directmidi/SubPortMIDIPorts.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

#include <algorithm>
#include <map>

namespace Tr
{

const char* const directMidiThread = "Direct MIDI";

AbstractSubPortMIDIFactory::AbstractSubPortMIDIFactory() :
    changeTimer (directMidiThread, this, 30, false, "Direct MIDI Factory onChange")
{
}

AbstractSubPortMIDIFactory::~AbstractSubPortMIDIFactory() = default;

void AbstractSubPortMIDIFactory::shutDown()
{
    started = false;
    leaveManager();
    leaveSessions();
    changeTimer.stopAndWait();
    RemotePorts leaving; // destroyed after the lock is released
    const Lock hold (remotePortsLock);
    leaving.swap (remotePorts);
}

void AbstractSubPortMIDIFactory::start()
{
    auto* manager = MidiManager::instance();
    startDeferred = manager->isStopped();
    if (startDeferred)
        return;

    started = true;
    TCP_MIDI_Transceiver::subPortListenersOfAll().add (this);
    TCP_MIDI_Transceiver::listenersOfAll().add (this);
    if (auto* hub = NetMidiManagerImpl::getExisting())
        hub->connectionListeners.add (this);
    forEachSubPort ([this] (QTMNP_SubPort& subPort) { subPortAdded (subPort); });
    manager->addFactory (this);
    notifyChanged (true);
}

void AbstractSubPortMIDIFactory::stop()
{
    started = false;
    if (auto* manager = MidiManager::getExisting())
        manager->removeFactory (this, true);
    leaveSessions();
    syncAllConnections();
}

void AbstractSubPortMIDIFactory::leaveSessions()
{
    if (auto* hub = NetMidiManagerImpl::getExisting())
        hub->connectionListeners.remove (this);
    TCP_MIDI_Transceiver::subPortListenersOfAll().remove (this);
    TCP_MIDI_Transceiver::listenersOfAll().remove (this);
    QTMNP_SubPort::removeListenerEverywhere (this);
}

void AbstractSubPortMIDIFactory::forEachSubPort (const std::function<void (QTMNP_SubPort&)>& visit) const
{
    for (const auto& session : TCP_MIDI_Transceiver::liveSessions())
        session->forEachSubPort (QTMNP_SubPort_DirectMIDI, false, visit);
}

// --- Changes ------------------------------------------------------------------------------------------

void AbstractSubPortMIDIFactory::notifyChanged (bool refresh)
{
    if (! started)
        return;
    changeTimer.start();
    if (! refresh)
        return;
    portsChanged();
    if (auto* manager = MidiManager::getExisting())
        manager->scheduleRefresh (20);
}

void AbstractSubPortMIDIFactory::onTimer (Tarv::BTimer*)
{
    syncAllConnections();
}

AbstractSubPortMIDIFactory::RemotePorts AbstractSubPortMIDIFactory::getRemotePorts() const
{
    const Lock hold (remotePortsLock);
    return remotePorts;
}

std::shared_ptr<RemoteSubPort> AbstractSubPortMIDIFactory::obtainRemotePort (const PeerKey& peer,
                                                                             const Tarv::BString& name)
{
    const Lock hold (remotePortsLock);
    for (const auto& known : remotePorts)
        if (known->peer == peer && known->name.equals (name, true))
            return known;
    return remotePorts.emplace_back (std::make_shared<RemoteSubPort> (*this, peer, name));
}

void AbstractSubPortMIDIFactory::expect (const PeerKey& peer, const Tarv::BString& portName)
{
    obtainRemotePort (peer, portName);
    notifyChanged (false);
}

void AbstractSubPortMIDIFactory::syncAllConnections()
{
    RemotePorts leaving; // destroyed after `update` has ended
    const auto update = [&]
    {
        leaving = getRemotePorts();
        std::erase_if (leaving, [] (const auto& port) { return port->update(); });
        const Lock hold (remotePortsLock);
        std::erase_if (remotePorts, [&] (const auto& port)
                       { return std::find (leaving.begin(), leaving.end(), port) != leaving.end(); });
    };
    updates.runAndWait (update);
}

void AbstractSubPortMIDIFactory::subPortAdded (QTMNP_SubPort& subPort)
{
    if (subPort.getType() != QTMNP_SubPort_DirectMIDI || subPort.isLocal())
        return;
    subPort.namingMode = namingMode;
    subPort.listeners.add (this);
}

void AbstractSubPortMIDIFactory::connectionDestroyed (TCP_MIDI_Transceiver*)
{
    notifyChanged (true);
}

// Whether ports are expected back depends on the state of their peer.
void AbstractSubPortMIDIFactory::connectionStateChanged (const NetMidiIdentity&, ConnectionKind, SessionState)
{
    notifyChanged (false);
}

void AbstractSubPortMIDIFactory::subPortConnected (QTMNP_SubPort& subPort)
{
    const auto session = subPort.getSession();
    const auto peer = session == nullptr ? PeerKey() : session->getRemoteIdentity().peer;
    if (peer)
        updates.runAndWait (
            [&] { obtainRemotePort (peer, subPort.getName())->follow (subPort.shared_from_this()); });
    notifyChanged (true);
}

void AbstractSubPortMIDIFactory::subPortDisconnected (QTMNP_SubPort&, int)
{
    notifyChanged (true);
}

void AbstractSubPortMIDIFactory::subPortDetached (QTMNP_SubPort& subPort)
{
    subPort.listeners.remove (this);
    notifyChanged (true);
}

// --- Ports --------------------------------------------------------------------------------------------

void AbstractSubPortMIDIFactory::enumerate (bool isInput, Descriptors& list)
{
    list.clear();
    const auto direction = isInput ? QTMNP_SubPort_In : QTMNP_SubPort_Out;

    // A peer may come back while its previous session still exists. Then both sessions have the same port.
    // The newest session comes last, and its sub-port is the one that counts.
    std::map<Tarv::BString, std::shared_ptr<QTMNP_SubPort>> ports;
    forEachSubPort (
        [&] (QTMNP_SubPort& subPort)
        {
            if ((subPort.getStatus().open & direction) != 0)
                ports[subPort.identifierText()] = subPort.shared_from_this();
        });
    for (const auto& [id, subPort] : ports)
        list.add (new SubPortMIDIPortDescriptor (*this, isInput, *subPort));
}

std::unique_ptr<MidiDeviceBase>
AbstractSubPortMIDIFactory::createPort (const MidiDeviceDescriptor& descriptor)
{
    if (descriptor.typeCode() != typeCode())
        return nullptr;
    if (descriptor.isInput)
        return std::make_unique<SubPortMIDIInput> (descriptor.clone());
    return std::make_unique<SubPortMIDIOutput> (descriptor.clone());
}

MidiManagerDev* AbstractSubPortMIDIFactory::findPort (const QTMNP_SubPort& subPort, bool isInput) const
{
    auto* manager = MidiManager::getExisting();
    if (manager == nullptr
        || (subPort.getStatus().open & (isInput ? QTMNP_SubPort_In : QTMNP_SubPort_Out)) == 0)
        return nullptr;
    if (hasChanged())
        manager->refreshDeviceList();
    const auto id = subPort.identifierText();
    const auto isMeant = [&] (const MidiManagerDev& entry) {
        return entry.isPresent() && entry.typeCode() == TypeCode::SPDM && entry.getDescriptor()->portId == id;
    };
    return manager->getDevice (manager->findAgain (subPort.lastPortIndex[isInput], isInput, isMeant),
                               isInput);
}

} // namespace Tr
