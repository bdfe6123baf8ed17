#include "app/HubStatus.h"

#include "app/panel/MidiAlert.h"
#include "engine/EngineTexts.h"
#include "engine/MidiStateText.h"
#include "foundation/Alerts.h"
#include "foundation/BStringList.h"
#include "foundation/Clock.h"
#include "foundation/ErrorMessageCallback.h"
#include "gui/network/Protocols.h"
#include "midi/ports/MidiManager.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MIDIRouter.h"
#include "midi/virtual/ZMIDIFactory.h"
#include "netmidi/NetMIDIFactoryBase.h"
#include "netmidi/Peers.h"
#include "platform/lock.h"
#include "platform/midi_ports.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

#include <algorithm>
#include <set>

using Tarv::BString;
using Tr::NetMidiIdentity;
using Peer = HubFacts::Peer;
using Row = Tr::NetMidiConnectionInfo;

HubStatus::HubStatus (const BString& program) : programName (program)
{
    Tr::NetMidiManagerImpl::getInstance()->connectionListeners.add (this);
    Tr::MidiManager::instance()->controlListeners.add (this);
}

HubStatus::~HubStatus()
{
    if (auto* hub = Tr::NetMidiManagerImpl::getExisting())
        hub->connectionListeners.remove (this);
    if (auto* manager = Tr::MidiManager::getExisting())
        manager->controlListeners.remove (this);
}

// --- What the managers forget -------------------------------------------------------------------------

void HubStatus::connectionClosed (const NetMidiIdentity& peer, Tr::ConnectionKind kind, bool closedLocally,
                                  Tr::DisconnectCode code, const BString&)
{
    using Code = Tr::DisconnectCode;
    const Lock hold (lock);
    history.connectionClosed (
        peer.knownName(),
        kind == Tr::ConnectionKind::outgoing && ! closedLocally
            && (code == Code::userDisconnected || code == Code::notAllowed || code == Code::rejected));
}

void HubStatus::passwordRequested (const NetMidiIdentity& peer, bool previousWasWrong)
{
    const Lock hold (lock);
    history.passwordRequested (peer.knownName(), previousWasWrong);
}

void HubStatus::portLog (int, bool, const BString& text)
{
    Tarv::logInfo (text);
}

void HubStatus::portAlert (int, bool, const BString& text)
{
    Tarv::logError (text);
}

// --- The facts ----------------------------------------------------------------------------------------

// As other programs see it; in JACK " (play)" follows it on one side.
static BString toSystemPort (const BString& virtualPort)
{
    if (virtualPort.isEmpty())
        return {};
    return platform::midiClientName() + ":" + Tr::ZMIDIFactory::cutPortName (virtualPort);
}

static Peer toState (const Row& row, bool isPresent)
{
    const bool isOurs = row.direction == Tr::ConnectionKind::outgoing;
    switch (row.state)
    {
        case Row::Connected:
            return Peer::isConnected;
        case Row::AwaitingAcceptance:
            return isOurs ? Peer::mustLetUsIn : Peer::wantsToComeIn;
        case Row::AwaitingPassword:
            return isOurs ? Peer::wantsPassword : Peer::isAtPassword;
        case Row::Connecting:
        case Row::Returning:
            return Peer::isBeingAsked;
        case Row::Offline:
            return isPresent && isOurs ? Peer::isBeingAsked : Peer::neverCame;
        default:
            return Peer::isThere;
    }
}

void HubStatus::addOwnProtocol (HubFacts& facts)
{
    const auto* hub = Tr::NetMidiManagerImpl::getExisting();
    if (hub == nullptr)
        return;

    std::map<BString, BString> present; // names with ids
    hub->visitRemoteIdentities ([&] (const NetMidiIdentity& peer) { present[peer.knownName()] = peer.id; });
    const auto rows = hub->listConnections();
    const Lock hold (lock);
    history.beginLook (Tarv::longMillisecondsSinceStart(), present);
    for (const auto& row : rows)
    {
        const auto name = row.identity.knownName();
        if (name.isEmpty() || row.state == Row::None)
            continue;
        HubFacts::Connection peer;
        peer.name = name;
        peer.newName = Tr::Peers::instance()->getNewName (row.identity.peer);
        peer.protocol = protocolDisplayName ("tarvnet");
        peer.address =
            row.identity.address.hasAddress() ? row.identity.address.withPort (0).toIPString (0) : BString();
        peer.tcpPort = row.identity.address.port();
        peer.state = toState (row, present.contains (name));
        peer.port = peer.state == Peer::isConnected
                        ? toSystemPort (hub->getVirtualPortName (row.identity.peer))
                        : BString();
        history.refine (peer, facts.midiTrouble.isEmpty());
        facts.connections.push_back (peer);
    }
}

// Of all other protocols. A peer that speaks several is there only once.
void HubStatus::addDevices (HubFacts& facts)
{
    std::set<BString> known;
    for (const auto& peer : facts.connections)
        known.insert (peer.name);
    Tr::NetMIDIFactoryBase::families().callOldestFirst (
        [&] (Tr::NetMIDIFactoryBase& family)
        {
            if (family.commandPrefix.isEmpty())
                return;
            for (const auto& device : family.getDevices())
            {
                HubFacts::Connection peer;
                peer.name = device->getVisibleName();
                peer.newName = Tr::Peers::instance()->getNewName (device->getPeerKey());
                if (device->deleted)
                    continue;
                peer.protocol = protocolDisplayName (family.protocolId());
                peer.connectWord = family.commandPrefix + "Connect";
                peer.disconnectWord = family.commandPrefix + "Disconnect";
                peer.acceptWord = device->answerWords();
                peer.address = device->getRemote().firstAddressText (family.defaultPort);
                peer.state = device->isConnected()                 ? Peer::isConnected
                             : device->isAwaitingAcceptance()      ? Peer::wantsToComeIn
                             : ! device->passwordWords().isEmpty() ? Peer::wantsPassword
                             : device->isPeerAsking()              ? Peer::mustLetUsIn
                             : device->isConnecting() || (device->isWanted() && device->present)
                                 ? Peer::isBeingAsked
                             : device->isWanted() ? Peer::neverCame
                                                  : Peer::isThere;
                // The session that others begin with this computer.
                const bool isToldOf = device->supportsManualAddress() || peer.state == Peer::isConnected
                                      || peer.state == Peer::wantsToComeIn
                                      || peer.state == Peer::wantsPassword;
                if (! isToldOf)
                    continue;
                if (peer.state == Peer::wantsPassword)
                    peer.passwordWords =
                        device->passwordWords().replaceFirst ("NAME", quoteForShell (peer.name));
                const auto id = device->getRemote().instanceId;
                const bool isAvailable = device->isAvailable();
                peer.port =
                    peer.state == Peer::isConnected ? toSystemPort (device->getVirtualPortName()) : BString();
                const Lock hold (lock);
                if (peer.state == Peer::isThere
                    && (known.contains (peer.name) || ! isAvailable || history.isFormerName (id, peer.name)))
                    continue;
                history.refine (peer, facts.midiTrouble.isEmpty());
                facts.connections.push_back (peer);
            }
        });
}

static std::vector<BString> listPorts (bool isInput)
{
    std::vector<BString> names;
    auto* manager = Tr::MidiManager::instance();
    for (int i = 0; i < manager->countDevices (isInput); ++i)
        if (const auto* entry = manager->getDevice (i, isInput); entry != nullptr && entry->isPresent())
            names.push_back (entry->displayName());
    return names;
}

// The error behind a project that was not loaded is told when it happens.
static bool hasOwnLine (const BString& alertId)
{
    return alertId == MidiAlert::id || alertId == Tr::EngineTexts::projectFailedAlert;
}

// A window has a switch for a route that rests.
static BString wordsForRestingRoute (const BString& program, const BString& alertId)
{
    const auto number = alertId.substring (BString (Tr::MIDIRoute::feedbackAlert).length()).toInt();
    const auto* route = Tr::MIDIRouter::instance()->getRoute (number);
    if (route == nullptr || route->getFrom() == nullptr || route->getTo() == nullptr)
        return {};
    return " Type here: " + quoteForShell (program) + " -addRoute "
           + quoteForShell (route->getFrom()->getName()) + " " + quoteForShell (route->getTo()->getName());
}

HubFacts HubStatus::getFacts (bool isFull)
{
    if (isFull) // Ports that the same line of words has added would be listed a little later.
        Tr::MidiManager::instance()->refreshDeviceList();

    HubFacts facts;
    facts.program = programName;
    facts.ownName = Tr::NetMidiManagerImpl::getInstance()->getLocalIdentity().name;
    facts.midiTrouble = Tr::getTextOf (platform::midiState());
    facts.isAtJackServer = platform::isAtJackServer();
    addOwnProtocol (facts);
    addDevices (facts);
    std::stable_sort (facts.connections.begin(), facts.connections.end(), // as in the window
                      [] (const auto& a, const auto& b)
                      { return Tarv::BStringList::compareIgnoreCase (a.name, b.name) < 0; });
    if (facts.midiTrouble.isEmpty()) // else everything is missing
        facts.unplugged = Tr::MIDIAliasManager::instance()->listUnassigned();

    // Questions have lines of their own.
    for (const auto& alert : Tarv::Alerts::getInstance()->getAlerts())
        if (alert.id.startsWith (Tr::MIDIRoute::feedbackAlert))
            facts.alerts.emplace_back (alert.id, alert.text + wordsForRestingRoute (programName, alert.id));
        else if (alert.buttons[0].label.isEmpty() && ! hasOwnLine (alert.id))
            facts.alerts.emplace_back (alert.id, alert.text);
    if (! isFull)
        return facts;

    facts.inputs = listPorts (true);
    facts.outputs = listPorts (false);
    for (int i = 0; const auto* route = Tr::MIDIRouter::instance()->getRoute (i); ++i)
        if (! route->hasFlag (Tr::MIDIRoute::deleted | Tr::MIDIRoute::hidden) && route->getFrom() != nullptr
            && route->getTo() != nullptr)
            facts.routes.emplace_back (route->getFrom()->getName(), route->getTo()->getName());
    return facts;
}
