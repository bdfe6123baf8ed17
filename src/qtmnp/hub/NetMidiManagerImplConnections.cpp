#include "foundation/ErrorMessageCallback.h"
#include "midi/ports/MidiManager.h"
#include "qtmnp/hub/MatchName.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

#include <algorithm>
#include <chrono>
#include <thread>

namespace Tr
{

using Tarv::BString;

// --- Outgoing connections -----------------------------------------------------------------------------

NetMidiManagerImpl::Clients NetMidiManagerImpl::getClients() const
{
    const std::lock_guard hold (clientsLock);
    return clients;
}

std::shared_ptr<NetMidiClient> NetMidiManagerImpl::findClientByTarget (const BString& name) const
{
    for (const auto& client : getClients())
        if (const auto target = client->getTarget(); target.identity.name == name || target.name == name)
            return client;
    return nullptr;
}

void NetMidiManagerImpl::removeClient (const NetMidiClient* leaving)
{
    std::shared_ptr<NetMidiClient> held; // Its end must not come under the lock.
    const std::lock_guard hold (clientsLock);
    const auto found = std::find_if (clients.begin(), clients.end(),
                                     [&] (const auto& client) { return client.get() == leaving; });
    if (found == clients.end())
        return;
    held = std::move (*found);
    clients.erase (found);
}

// The client of this server, or a free one, which is taken from now on.
std::shared_ptr<NetMidiClient> NetMidiManagerImpl::takeClientFor (const BString& name, bool& isNew)
{
    const std::lock_guard choose (clientChoice);
    if (auto client = findClientByTarget (name))
        return client;

    auto client = findClientByTarget ({});
    isNew = client == nullptr;
    if (isNew)
        client = TCP_MIDI_Transceiver::make<NetMidiClient> (*this);
    client->setTarget (name);
    if (isNew)
    {
        const std::lock_guard hold (clientsLock);
        clients.push_back (client);
    }
    return client;
}

bool NetMidiManagerImpl::connect (const NetMidiIdentity& peer, bool deferred)
{
    const auto& name = peer.name;
    const auto* midiManager = MidiManager::getExisting();
    if (! deferred && directory.countEntries() == 0 && midiManager != nullptr && ! midiManager->isStopped())
    {
        queryAllNow();
        std::this_thread::sleep_for (std::chrono::milliseconds (500));
    }

    if (const auto device = findDevice (name); device != nullptr && device->isActive())
    {
        Tarv::logInfo ("BNetMIDI: already connected to '%s'", name.c_str());
        return true;
    }

    bool isNew = false;
    const auto client = takeClientFor (name, isNew);
    if (client->getSessionState() != SessionState::idle)
    {
        Tarv::logInfo ("BNetMIDI: already connected or connecting to '%s'", name.c_str());
        return true;
    }
    if (client->connectTo (name, deferred))
        return true;

    const auto target = client->getTarget().identity;
    if (isNew)
        client->release();
    notifyConnectionState ({ target, ConnectionKind::outgoing }, SessionState::idle);
    return false;
}

bool NetMidiManagerImpl::connect (const BString& name)
{
    NetMidiIdentity peer;
    peer.name = name;
    return connect (peer, false);
}

// A client that waits is answered, whether it is in the directory or not.
bool NetMidiManagerImpl::connectOrAccept (const BString& name)
{
    if (server.acceptByName (name))
        return true;
    const auto known = findDirectoryIdentity (name);
    if (known && server.acceptByName (known->name))
        return true;

    if (connect (name))
        return true;
    Tarv::logInfo ("BNetMIDI: cannot connect ot accept '%s'", name.c_str());
    return false;
}

bool NetMidiManagerImpl::isAnyClientConnecting() const
{
    const auto all = getClients();
    return std::any_of (all.begin(), all.end(),
                        [] (const auto& client)
                        { return client->isBusy() && ! client->getStatus().established; });
}

// --- Passwords ----------------------------------------------------------------------------------------

namespace
{

bool wantsPassword (const std::shared_ptr<NetMidiClient>& client)
{
    return client->getPasswordState().requested;
}

} // namespace

bool NetMidiManagerImpl::submitPassword (const BString& password)
{
    for (const auto& client : getClients())
        if (wantsPassword (client))
        {
            client->sendPassword (password);
            return true;
        }
    return false;
}

bool NetMidiManagerImpl::submitPasswordTo (const NetMidiIdentity& peer, const BString& password)
{
    for (const auto& client : getClients())
        if (wantsPassword (client) && client->getTarget().identity.isSameDevice (peer))
        {
            client->sendPassword (password);
            return true;
        }
    return false;
}

bool NetMidiManagerImpl::isAnyPasswordRequested() const
{
    const auto all = getClients();
    return std::any_of (all.begin(), all.end(), wantsPassword);
}

bool NetMidiManagerImpl::isPasswordRequested (const NetMidiIdentity& peer) const
{
    const auto all = getClients();
    return std::any_of (all.begin(), all.end(),
                        [&] (const auto& client) {
                            return wantsPassword (client) && client->getTarget().identity.isSameDevice (peer);
                        });
}

// --- Looking at connections ---------------------------------------------------------------------------

std::shared_ptr<TCP_MIDI_Transceiver> NetMidiManagerImpl::findClient (const NetMidiIdentity& peer) const
{
    if (auto session = server.findSessionByName (peer.name))
        return session;
    std::shared_ptr<TCP_MIDI_Transceiver> last;
    for (const auto& client : getClients())
        if (client->getRemoteIdentity().equalsWithPort (peer))
            last = client;
    return last;
}

std::shared_ptr<TCP_MIDI_Transceiver> NetMidiManagerImpl::findClientByName (const NetMidiIdentity& peer) const
{
    if (auto session = server.findSessionByName (peer.name))
        return session;
    for (const auto& client : getClients())
        if (client->getRemoteIdentity().name.equals (peer.name, true))
            return client;
    return nullptr;
}

void NetMidiManagerImpl::visitSessions (const std::function<void (TCP_MIDI_Transceiver&)>& visitor) const
{
    for (const auto& session : server.getSessions())
        if (session->getStatus().connected)
            visitor (*session);
    for (const auto& client : getClients())
        if (client->isBusy())
            visitor (*client);
}

void NetMidiManagerImpl::visitClientTargets (const IdentityVisitor& visitor) const
{
    for (const auto& client : getClients())
        visitor (client->getTarget().identity);
}

void NetMidiManagerImpl::visitConnectedIdentities (const IdentityVisitor& visitor) const
{
    for (const auto& peer : getConnectedIdentities())
        visitor (peer);
}

std::vector<NetMidiIdentity> NetMidiManagerImpl::getConnectedIdentities() const
{
    std::vector<NetMidiIdentity> peers;
    for (const auto& session : server.getSessions())
        if (session->getStatus().connected)
            peers.push_back (session->getRemoteIdentity());
    for (const auto& client : getClients())
        peers.push_back (client->getTarget().identity);
    std::erase_if (peers, [] (const NetMidiIdentity& peer) { return peer.name.isEmpty(); });
    return peers;
}

double NetMidiManagerImpl::lastContactTime (const NetMidiIdentity& peer)
{
    double latest = 0;
    visitSessions (
        [&] (TCP_MIDI_Transceiver& session)
        {
            const auto remote = session.getRemoteIdentity();
            const bool isOutgoing = dynamic_cast<NetMidiClient*> (&session) != nullptr;
            if (isOutgoing ? remote.equalsWithPort (peer) : remote.equalsIgnoringPort (peer))
                latest = std::max (latest, session.getStatus().lastReceive.value_or (0));
        });
    return latest;
}

// --- Ending connections -------------------------------------------------------------------------------

bool NetMidiManagerImpl::disconnect (const NetMidiIdentity& peer, const BString& reason)
{
    const auto text = reason.isEmpty() ? BString ("user disconnected") : reason;
    const bool wasRemembered = server.forgetClient (peer.name);
    const bool hadSession = server.disconnectClient (peer, text + " on server");
    if (wasRemembered && ! hadSession) // The ports of an absent client were kept for it.
        releaseDevicePorts ({ peer, ConnectionKind::incoming }, false);

    bool ended = wasRemembered || hadSession;
    for (const auto& client : getClients())
        if (client->getTarget().identity.isSameDevice (peer))
        {
            ended |= client->getSessionState() != SessionState::idle;
            client->onError (text + " on client");
            break;
        }
    if (! ended && removeManualHost (peer.name))
    {
        releaseDevicePorts ({ peer, ConnectionKind::outgoing }, false);
        ended = true;
    }
    if (wasRemembered)
        notifyConnectionState ({ peer, ConnectionKind::incoming }, server.sessionStateByName (peer.name));
    return ended;
}

// The host that the row of this name stands for, or through which the peer of this name was found.
bool NetMidiManagerImpl::removeManualHost (const BString& name)
{
    Tarv::BList<Tarv::BNetAddress> hosts;
    directory.listUnicastHosts (hosts);
    const auto peers = directory.getRemoteIdentities();
    for (const auto& host : hosts)
        if (directIpName (host, directory.getPort()) == name
            || std::any_of (peers.begin(), peers.end(),
                            [&] (const NetMidiIdentity& peer)
                            { return peer.name == name && peer.address.sameEndpoint (host); }))
            return directory.removeUnicastHost (host);
    return false;
}

bool NetMidiManagerImpl::rejectWaitingSessions (const BString& name)
{
    bool rejected = false;
    for (const auto& session : server.getSessions())
        if (session->getProgress().requestReported && session->getRemoteIdentity().name == name)
        {
            session->onError ("user disconnected on server");
            rejected = true;
        }
    return rejected;
}

bool NetMidiManagerImpl::disconnectByName (const BString& name, const BString& reason)
{
    if (rejectWaitingSessions (name))
        return true;

    // Only a name that nobody has may be short for another one.
    const auto connected = getConnectedIdentities();
    auto known = connected;
    for (const auto& row : listConnections())
        known.push_back (row.identity);
    const auto same =
        std::find_if (known.begin(), known.end(),
                      [&] (const NetMidiIdentity& peer) { return peer.name.equals (name, true); });
    if (const auto* meant = same == known.end() ? findIdentityByName (connected, name) : &*same)
        return disconnect (*meant, reason);

    NetMidiIdentity nameOnly;
    nameOnly.name = name;
    return disconnect (nameOnly, reason);
}

bool NetMidiManagerImpl::acceptWaitingSessions()
{
    bool accepted = false;
    for (const auto& session : server.getSessions())
        accepted |= session->accept (session->getRemoteIdentity());
    return accepted;
}

// --- Listeners ----------------------------------------------------------------------------------------

// All are asked; the last refusal counts.
bool NetMidiManagerImpl::askMayConnect (const NetMidiIdentity& peer, ConnectionKind kind,
                                        BString& reason) const
{
    bool allowed = true;
    BString text;
    connectionListeners.callNewestFirst (
        [&] (NetMidiConnectionListener& asked)
        {
            if (! asked.mayConnect (peer, kind, text))
            {
                allowed = false;
                reason = makeRefusal (text, kind);
            }
        });
    return allowed;
}

void NetMidiManagerImpl::notifyConnectionClosed (const NetMidiDev::End& end)
{
    if (end.peer.identity.name.isEmpty()) // It never said who it is.
        return;
    const bool closedLocally = end.reason.indexOf (sideSuffix (end.peer.kind)) >= 0;
    const auto shown = cleanReason (end.reason);
    connectionListeners.callNewestFirst (
        [&] (NetMidiConnectionListener& told)
        { told.connectionClosed (end.peer.identity, end.peer.kind, closedLocally, end.code, shown); });
    startAlertTimer();
}

void NetMidiManagerImpl::notifyConnectionState (const NetMidiDev::Peer& peer, SessionState state)
{
    connectionListeners.callOldestFirst ([&] (NetMidiConnectionListener& told)
                                         { told.connectionStateChanged (peer.identity, peer.kind, state); });
    if (state == SessionState::idle)
        directoryChanged();
    startAlertTimer();
}

// --- The list of connections --------------------------------------------------------------------------

std::vector<NetMidiConnectionInfo> NetMidiManagerImpl::listConnections (bool separate,
                                                                        const NetMidiIdentity* filter) const
{
    ConnectionFacts facts;
    for (const auto& client : getClients())
    {
        client->refreshTargetIdentity();
        facts.clients.push_back (client->getFacts());
    }
    for (const auto& session : server.getSessions())
    {
        if (! session->getStatus().connected) // It has ended and is about to go.
            continue;
        const auto progress = session->getProgress();
        facts.sessions.push_back ({ session->getRemoteIdentity(), server.sessionState (*session),
                                    progress.awaitingPassword, progress.requestReported,
                                    progress.passwordOk });
    }
    facts.rememberedClients = server.getRememberedClients();
    facts.discovered = directory.getRemoteIdentities();
    facts.directoryPort = directory.getPort();
    Tarv::BList<Tarv::BNetAddress> hosts;
    directory.listUnicastHosts (hosts);
    facts.manualHosts.assign (hosts.begin(), hosts.end());
    return makeConnectionRows (facts, separate, filter);
}

bool NetMidiManagerImpl::isConnectionActive (const BString& name, bool includeOffline) const
{
    const auto isMeant = [&] (const BString& peer)
    {
        const auto device = findDevice (peer);
        return peer.compareNatural (name, true) == 0
               || (device != nullptr && device->getVirtualPortName().compareNatural (name, true) == 0);
    };
    const auto rows = listConnections (true);
    return std::any_of (rows.begin(), rows.end(),
                        [&] (const ConnectionInfo& row)
                        {
                            const bool isOffline = row.state == ConnectionInfo::Offline
                                                   || row.state == ConnectionInfo::Returning;
                            return (row.state >= ConnectionInfo::Connecting || (includeOffline && isOffline))
                                   && isMeant (row.identity.name);
                        });
}

bool NetMidiManagerImpl::hasActiveConnection (const NetMidiIdentity& peer) const
{
    const auto rows = listConnections (true, &peer);
    return std::any_of (rows.begin(), rows.end(),
                        [] (const ConnectionInfo& row)
                        {
                            return row.state == ConnectionInfo::Offline
                                   || row.state == ConnectionInfo::Returning
                                   || row.state == ConnectionInfo::Connected;
                        });
}

bool NetMidiConnectionInfo::canConnect() const
{
    const bool isOffered =
        direction == ConnectionKind::incoming ? state == Returning : state == Available || state == Offline;
    auto* manager = NetMidiManagerImpl::getExisting();
    if (! isOffered || manager == nullptr)
        return false;
    const auto served = manager->getServer().sessionStateByName (identity.name);
    return (served == SessionState::idle || served == SessionState::pending)
           && ! manager->getDirectory()->isAutomaticHost (identity.address);
}

} // namespace Tr
