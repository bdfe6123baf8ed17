#include "qtmnp/directmidi/DirectMIDISubPortProvider.h"

#include "foundation/Singleton.h"
#include "midi/ports/MidiManager.h"
#include "midi/ports/TypeCodes.h"
#include "netmidi/devices/NetMIDIFactoryBase.h"
#include "netmidi/ports/PeerPortKeeper.h"
#include "platform/lock.h"
#include "qtmnp/directmidi/DirectMIDISubPortConsumer.h"
#include "qtmnp/directmidi/MidiDeviceBridge.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace Tr
{

static constinit Tarv::Singleton<DirectMIDISubPortProvider> theProvider{ "DirectMIDISubPortProvider" };

DirectMIDISubPortProvider* DirectMIDISubPortProvider::instance()
{
    return theProvider.get();
}

DirectMIDISubPortProvider* DirectMIDISubPortProvider::getExisting()
{
    return theProvider.getExisting();
}

DirectMIDISubPortProvider::DirectMIDISubPortProvider() :
    listTimer (directMidiThread, this, 10, false, "DirectMIDISubportProviderMIDIListChanged")
{
}

DirectMIDISubPortProvider::~DirectMIDISubPortProvider()
{
    theProvider.deleted (this);
    TCP_MIDI_Transceiver::subPortListenersOfAll().remove (this);
    if (auto* manager = MidiManager::getExisting())
        manager->listListeners.remove (this);
    for (const auto& session : TCP_MIDI_Transceiver::liveSessions())
        session->listeners.remove (this);
    QTMNP_SubPort::removeListenerEverywhere (this);
    listTimer.stopAndWait();
    for (const auto& [subPort, bridge] : bridges)
        bridge->close();
}

void DirectMIDISubPortProvider::start()
{
    TCP_MIDI_Transceiver::subPortListenersOfAll().add (this);
    MidiManager::instance()->listListeners.add (this);
    listTimer.start(); // ports that closed when the MIDI manager stopped are present again
}

void DirectMIDISubPortProvider::excludeFamily (int32_t typeCode)
{
    const Lock hold (lock);
    excludedFamilies.insert (typeCode);
}

// --- The list of ports --------------------------------------------------------------------------------

OfferedPorts DirectMIDISubPortProvider::listPorts() const
{
    Lock hold (lock);
    const auto excluded = excludedFamilies;
    hold.unlock();
    auto* manager = MidiManager::getExisting();
    return manager == nullptr ? OfferedPorts() : listOfferedPorts (*manager, excluded);
}

// A peer doesn't get its own ports, whatever protocol they belong to. Otherwise its MIDI would run in a
// circle.
static void addPortsOfPeer (const PeerKey& peer, std::set<const MidiManagerDev*>& entries)
{
    auto* manager = MidiManager::getExisting();
    if (manager == nullptr || ! peer)
        return;
    if (const auto* hub = NetMidiManagerImpl::getExisting())
    {
        const auto [input, output] = hub->findDevicePorts (peer);
        entries.insert ({ input, output });
    }
    NetMIDIFactoryBase::families().callOldestFirst (
        [&] (const NetMIDIFactoryBase& family)
        {
            for (const auto& device : family.getDevices())
                if (device->getPeerKey() == peer)
                    for (const bool isInput : { true, false })
                        entries.insert (manager->getDevice (device->findPortIndex (isInput), isInput));
        });
}

// A peer doesn't get the virtual ports of other peers, because it can connect to those peers itself.
static void addPortsForPeers (std::set<const MidiManagerDev*>& entries)
{
    auto* manager = MidiManager::getExisting();
    const auto* keeper = PeerPortKeeper::getExisting();
    if (manager == nullptr || keeper == nullptr)
        return;
    const auto names = keeper->getPortNames();
    for (const bool isInput : { true, false })
        for (int i = 0; i < manager->countDevices (isInput); ++i)
            if (const auto* entry = manager->getDevice (i, isInput);
                entry != nullptr && entry->typeCode() == TypeCode::ZMID
                && std::ranges::binary_search (names, entry->getDescriptor()->nativeName))
                entries.insert (entry);
}

// A peer can open only the ports that it is shown.
OfferedPorts DirectMIDISubPortProvider::selectFor (const TCP_MIDI_Transceiver& peer, OfferedPorts ports)
{
    const auto identity = peer.getRemoteIdentity();
    std::set<const MidiManagerDev*> hidden;
    addPortsOfPeer (identity.peer, hidden);
    addPortsForPeers (hidden);
    if (const auto* consumer = DirectMIDISubPortConsumer::getExisting())
        for (const auto* entry : consumer->collectPortDevices (peer))
            hidden.insert (entry);
    hidden.erase (nullptr);
    hideFromPeer (ports, hidden, identity.knownName());
    return ports;
}

void DirectMIDISubPortProvider::publish (const std::vector<Session>& peers) const
{
    const auto all = listPorts();
    for (const auto& peer : peers)
    {
        TCP_MIDI_Transceiver::SubPortList list;
        for (const auto& port : selectFor (*peer, all))
            list.push_back (port.info);
        peer->sendSubPortList (QTMNP_SubPort_DirectMIDI, list);
    }
}

void DirectMIDISubPortProvider::onTimer (Tarv::BTimer*)
{
    std::vector<Session> peers;
    bool hasBridges = false;
    {
        const Lock hold (lock);
        for (const auto& [key, subscriber] : subscribers)
            if (auto peer = subscriber.lock())
                peers.push_back (std::move (peer));
        hasBridges = ! bridges.empty();
    }
    if (! peers.empty())
        publish (peers);
    if (hasBridges)
        refreshAllBridges();
}

void DirectMIDISubPortProvider::refreshAllBridges()
{
    const auto all = listPorts();
    for (const auto& peer : TCP_MIDI_Transceiver::liveSessions())
    {
        std::optional<OfferedPorts> ports;
        peer->forEachSubPort (QTMNP_SubPort_DirectMIDI, true,
                              [&] (QTMNP_SubPort& subPort)
                              {
                                  const auto bridge = findBridge (subPort);
                                  if (bridge == nullptr)
                                      return;
                                  if (! ports)
                                      ports = selectFor (*peer, all);
                                  bridge->setPort (findOfferedPort (*ports, subPort.getName()), true);
                                  bridge->update();
                              });
    }
}

// --- Subscribers --------------------------------------------------------------------------------------

void DirectMIDISubPortProvider::subPortListSubscription (TCP_MIDI_Transceiver& peer, int type, bool subscribe)
{
    const auto session = peer.weak_from_this().lock();
    if (type != QTMNP_SubPort_DirectMIDI || session == nullptr)
        return;
    if (! subscribe)
    {
        removeSubscriber (peer);
        return;
    }

    {
        const Lock hold (lock);
        subscribers[&peer] = session;
    }
    peer.listeners.add (this);
    publish ({ session });
}

void DirectMIDISubPortProvider::removeSubscriber (TCP_MIDI_Transceiver& peer)
{
    {
        const Lock hold (lock);
        subscribers.erase (&peer);
    }
    peer.listeners.remove (this);
}

void DirectMIDISubPortProvider::connectionStateChanged (TCP_MIDI_Transceiver* peer)
{
    if (! peer->getStatus().established)
        removeSubscriber (*peer);
}

void DirectMIDISubPortProvider::connectionDestroyed (TCP_MIDI_Transceiver* peer)
{
    removeSubscriber (*peer);
}

// --- Open ports ---------------------------------------------------------------------------------------

std::shared_ptr<MidiDeviceBridge> DirectMIDISubPortProvider::findBridge (const QTMNP_SubPort& subPort) const
{
    const Lock hold (lock);
    const auto found = bridges.find (&subPort);
    return found == bridges.end() ? nullptr : found->second;
}

void DirectMIDISubPortProvider::subPortOpenRequested (QTMNP_SubPort& subPort, uint16_t)
{
    const auto peer = subPort.getSession();
    if (subPort.getType() != QTMNP_SubPort_DirectMIDI || peer == nullptr)
        return;
    auto bridge = findBridge (subPort);
    if (bridge == nullptr)
    {
        bridge = std::make_shared<MidiDeviceBridge> (subPort);
        {
            const Lock hold (lock);
            bridges[&subPort] = bridge;
        }
        subPort.listeners.add (this);
    }
    const auto ports = selectFor (*peer, listPorts());
    bridge->setPort (findOfferedPort (ports, subPort.getName()), false);
    bridge->serveOpenRequest();
}

void DirectMIDISubPortProvider::subPortDisconnected (QTMNP_SubPort& subPort, int /*reason*/)
{
    if (const auto bridge = findBridge (subPort))
        bridge->update();
}

void DirectMIDISubPortProvider::subPortDetached (QTMNP_SubPort& subPort)
{
    std::shared_ptr<MidiDeviceBridge> bridge;
    {
        const Lock hold (lock);
        if (auto found = bridges.extract (&subPort); ! found.empty())
            bridge = std::move (found.mapped());
    }
    subPort.listeners.remove (this);
    if (bridge != nullptr)
        bridge->close();
}

} // namespace Tr
