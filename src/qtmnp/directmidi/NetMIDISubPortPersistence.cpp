#include "qtmnp/directmidi/NetMIDISubPortPersistence.h"

#include "foundation/ApplicationSettings.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/Singleton.h"
#include "midi/master/KsMasterBase.h"
#include "netmidi/settings/LegacyNetSuffix.h"
#include "platform/lock.h"
#include "qtmnp/directmidi/DirectMIDISubPortConsumer.h"
#include "qtmnp/directmidi/DirectMIDISubPortProvider.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

#include <algorithm>
#include <utility>

namespace Tr
{

using Tarv::BString;
using Tarv::BVar;

static constinit Tarv::Singleton<NetMIDISubPortPersistence> thePersistence{ "NetMIDISubPortPersistence" };

namespace
{

constexpr const char* section = "NetMIDI.SubPorts";
constexpr const char* key = "Ports";

auto findIn (auto& ports, const QTMNP_SubPort_Info& wanted)
{
    return std::find_if (ports.begin(), ports.end(),
                         [&] (const QTMNP_SubPort_Info& port) { return port.equals (wanted); });
}

} // namespace

NetMIDISubPortPersistence* NetMIDISubPortPersistence::instance()
{
    return thePersistence.get();
}

NetMIDISubPortPersistence* NetMIDISubPortPersistence::getExisting()
{
    return thePersistence.getExisting();
}

NetMIDISubPortPersistence::NetMIDISubPortPersistence() :
    closeTimer (directMidiThread, this, 1000, false, "SubPortPersistenceAsyncChange")
{
}

NetMIDISubPortPersistence::~NetMIDISubPortPersistence()
{
    thePersistence.deleted (this);
    KsMasterBase::removeMasterListener (this);
    TCP_MIDI_Transceiver::listenersOfAll().remove (this);
    TCP_MIDI_Transceiver::subPortListenersOfAll().remove (this);
    if (auto* hub = NetMidiManagerImpl::getExisting())
        hub->connectionListeners.remove (this);
    for (const auto& session : TCP_MIDI_Transceiver::liveSessions())
        session->unsubscribeSubPortList (this);
    QTMNP_SubPort::removeListenerEverywhere (this);
    closeTimer.stopAndWait();
    closeForgotten();
}

// --- Settings -----------------------------------------------------------------------------------------

NetMIDISubPortPersistence::Ports NetMIDISubPortPersistence::read (const BVar& value)
{
    Ports ports;
    for (const auto& element : value.getElements())
    {
        const auto host = stripLegacyNetSuffix (element.getMember ("Host").getText());
        const auto& names = element.getMember ("DirectPorts");
        if (host.isEmpty() || ! names.isArray())
            continue;
        for (const auto& name : names.getElements())
            if (! name.getText().isEmpty())
                ports.push_back ({ QTMNP_SubPort_DirectMIDI, 0, QTMNP_SubPort_In | QTMNP_SubPort_Out,
                                   name.getText(), host });
    }
    return ports;
}

BString NetMIDISubPortPersistence::write (Ports& ports)
{
    std::stable_sort (ports.begin(), ports.end(),
                      [] (const auto& a, const auto& b) { return a.comesBefore (b); });
    auto hosts = BVar::makeArray();
    BString host;
    auto names = BVar::makeArray();
    const auto closeHost = [&]
    {
        if (names.getCount() == 0)
            return;
        auto object = BVar::makeObject();
        object.setMember ("Host", host);
        object.setMember ("DirectPorts", std::exchange (names, BVar::makeArray()));
        hosts.asArray().add (object);
    };
    for (const auto& port : ports)
    {
        if (! port.host.isEmpty() && ! port.host.equals (host, true))
        {
            closeHost();
            host = port.host;
        }
        if (port.type == QTMNP_SubPort_DirectMIDI && ! port.name.isEmpty())
            names.asArray().add (port.name);
    }
    closeHost();
    return hosts.getCount() == 0 ? BString() : hosts.toJSON (7);
}

void NetMIDISubPortPersistence::settingsLoading (Tarv::ApplicationSettings& settings)
{
    const auto* stored = settings.getSection (section);
    const auto value = stored->getJSON (key);
    if (stored->has (key) && ! value.isArray())
        Tarv::logError ("Settings error [section '%s', value '%s']: should be an array", section, key);

    {
        const Lock hold (lock);
        loaded = true;
        areAsked = false;
        forgotten.insert (forgotten.end(), remembered.begin(), remembered.end());
        remembered = read (value);
    }
    closeTimer.start(); // ports that the new settings name too stay open
}

void NetMIDISubPortPersistence::onSaveSettings (Tarv::ApplicationSettings& settings)
{
    auto ports = getRemembered();
    const auto text = write (ports);
    if (text.isEmpty())
        settings.getSection (section)->remove (key);
    else
        settings.getSection (section)->setString (key, text);
}

void NetMIDISubPortPersistence::start()
{
    if (! isLoaded())
    {
        settingsLoading (*Tarv::ApplicationSettings::getInstance());
        KsMasterBase::addMasterListener (this);
    }
    {
        const Lock hold (lock);
        if (std::exchange (areAsked, true))
            return;
    }

    if (auto* hub = NetMidiManagerImpl::getExisting())
        hub->connectionListeners.add (this);
    TCP_MIDI_Transceiver::listenersOfAll().add (this);
    TCP_MIDI_Transceiver::subPortListenersOfAll().add (this);
    for (const auto& session : TCP_MIDI_Transceiver::liveSessions())
    {
        session->forEachSubPort (0, false, [this] (QTMNP_SubPort& subPort) { subPortAdded (subPort); });
        askForPorts (*session);
    }
    if (auto* consumer = DirectMIDISubPortConsumer::getExisting())
        for (const auto& port : getRemembered())
            if (const auto peer = Peers::instance()->findExpected (port.host))
                consumer->expect (peer, port.name);
}

void NetMIDISubPortPersistence::closeForgotten()
{
    Ports leaving;
    {
        const Lock hold (lock);
        leaving.swap (forgotten);
        std::erase_if (leaving, [this] (const auto& port) REQUIRES (lock)
                       { return findIn (remembered, port) != remembered.end(); });
    }
    if (auto* consumer = DirectMIDISubPortConsumer::getExisting())
        for (const auto& port : leaving)
            consumer->closeRemotePort (port);
}

// --- The list -----------------------------------------------------------------------------------------

bool NetMIDISubPortPersistence::isLoaded() const
{
    const Lock hold (lock);
    return loaded;
}

NetMIDISubPortPersistence::Ports NetMIDISubPortPersistence::getRemembered() const
{
    const Lock hold (lock);
    return remembered;
}

bool NetMIDISubPortPersistence::isRemembered (const QTMNP_SubPort_Info& port) const
{
    const Lock hold (lock);
    return loaded && findIn (remembered, port) != remembered.end();
}

bool NetMIDISubPortPersistence::isRemembered (const QTMNP_SubPort& subPort) const
{
    return ! subPort.isLocal() && isRemembered (subPort.getInfo());
}

bool NetMIDISubPortPersistence::forgetPort (const QTMNP_SubPort_Info& port)
{
    {
        const Lock hold (lock);
        if (std::erase_if (remembered, [&] (const auto& known) { return known.equals (port); }) == 0)
            return false;
        if (findIn (forgotten, port) == forgotten.end())
            forgotten.push_back (port);
    }
    closeTimer.start();
    return true;
}

bool NetMIDISubPortPersistence::forgetPeer (const PeerKey& peer)
{
    bool isAny = false;
    for (const auto& port : getRemembered())
        isAny |= port.host.equals (peer.uniqueName(), true) && forgetPort (port);
    return isAny;
}

void NetMIDISubPortPersistence::subPortConnected (QTMNP_SubPort& subPort)
{
    const auto port = subPort.getInfo();
    const Lock hold (lock);
    if (loaded && findIn (remembered, port) == remembered.end())
        remembered.push_back (port);
}

void NetMIDISubPortPersistence::subPortDisconnected (QTMNP_SubPort& subPort, int reason)
{
    if (reason == QTMNP_SubPort_ClosedByUser)
        forgetPort (subPort.getInfo());
}

// --- Opening again ------------------------------------------------------------------------------------

void NetMIDISubPortPersistence::askForPorts (TCP_MIDI_Transceiver& session)
{
    const auto host = session.getRemoteIdentity().knownName();
    const auto ports = getRemembered();
    if (! host.isEmpty() && session.getStatus().established
        && std::any_of (ports.begin(), ports.end(),
                        [&] (const auto& port) { return port.host.equals (host, true); }))
        session.subscribeSubPortList (this);
}

void NetMIDISubPortPersistence::connectionStateChanged (TCP_MIDI_Transceiver* session)
{
    askForPorts (*session);
}

void NetMIDISubPortPersistence::subPortListReceived (TCP_MIDI_Transceiver& session, int, const Ports& ports)
{
    for (const auto& port : ports)
        if (isRemembered (port))
            if (const auto subPort = session.getOrCreateSubPort (port))
                openAgain (*subPort);
}

void NetMIDISubPortPersistence::openAgain (QTMNP_SubPort& subPort)
{
    if (isRemembered (subPort) && subPort.getStatus().phase != QTMNP_SubPort::Status::connected)
        subPort.requestOpen();
}

void NetMIDISubPortPersistence::subPortAdded (QTMNP_SubPort& subPort)
{
    if (subPort.isLocal())
        return;
    subPort.listeners.add (this);
    openAgain (subPort);
}

void NetMIDISubPortPersistence::offeredDirectionsChanged (QTMNP_SubPort& subPort)
{
    if (subPort.getStatus().offered != 0)
        openAgain (subPort);
}

// --- Registration -------------------------------------------------------------------------------------

void SubPorts_MMInit::onStart()
{
    DirectMIDISubPortProvider::instance()->start();
    if (auto* consumer = DirectMIDISubPortConsumer::getExisting();
        consumer != nullptr && consumer->isStartDeferred())
        consumer->start();
    NetMIDISubPortPersistence::instance()->start();
}

} // namespace Tr
