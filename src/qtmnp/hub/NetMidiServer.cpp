#include "qtmnp/hub/NetMidiServer.h"

#include "foundation/ApplicationSettings.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/Utf8.h"
#include "qtmnp/hub/AcceptanceRules.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

namespace
{

BString addressOf (const NetMidiIdentity& peer)
{
    return peer.address.toIPString (0);
}

bool trustsPassword()
{
    auto* settings = Tarv::ApplicationSettings::getExisting();
    return settings == nullptr
           || settings->getSection ("MIDI.network")->getBool ("AutoAcceptAuthenticatedClients", true);
}

} // namespace

NetMidiServer::NetMidiServer (NetMidiManagerImpl& owner) : manager (owner)
{
    manager.directoryListeners.add (this);
}

NetMidiServer::~NetMidiServer()
{
    manager.directoryListeners.remove (this);
    stop();
}

// --- Password -----------------------------------------------------------------------------------------

bool NetMidiServer::setPassword (const BString& text)
{
    const std::lock_guard hold (choices);
    if (password == text)
        return false;
    password = text;
    return true;
}

BString NetMidiServer::getPassword() const
{
    const std::lock_guard hold (choices);
    return password;
}

bool NetMidiServer::requiresPassword (const NetMidiIdentity&)
{
    return ! getPassword().isEmpty();
}

NetMidiServer::PasswordCheck NetMidiServer::checkPassword (const NetMidiIdentity&, const BString& given)
{
    constexpr int longestOnTheWire = 510;
    const auto expected = getPassword();
    if (expected.isEmpty())
        return PasswordCheck::notNeeded;
    return given == BString (expected, longestOnTheWire, 0) ? PasswordCheck::right : PasswordCheck::wrong;
}

// --- Remembered clients -------------------------------------------------------------------------------

std::vector<BString> NetMidiServer::getRememberedClients() const
{
    const std::lock_guard hold (choices);
    return rememberedClients;
}

bool NetMidiServer::isRemembered (const BString& name) const
{
    const std::lock_guard hold (choices);
    return std::find (rememberedClients.begin(), rememberedClients.end(), name) != rememberedClients.end();
}

bool NetMidiServer::rememberClient (const BString& name)
{
    const std::lock_guard hold (choices);
    if (std::find (rememberedClients.begin(), rememberedClients.end(), name) != rememberedClients.end())
        return false;
    rememberedClients.push_back (name);
    return true;
}

bool NetMidiServer::forgetClient (const BString& name)
{
    const std::lock_guard hold (choices);
    return std::erase (rememberedClients, name) > 0;
}

// --- Sessions -----------------------------------------------------------------------------------------

SessionState NetMidiServer::sessionState (const ClientConnection& session) const
{
    const auto now = session.getStatus();
    if (now.connected)
        return now.established ? SessionState::authenticated : SessionState::authenticating;
    if (now.connecting || now.connectRequested)
        return SessionState::connecting;
    return isRemembered (session.getRemoteIdentity().name) ? SessionState::pending : SessionState::idle;
}

// A session that has ended says nothing about a newer one.
SessionState NetMidiServer::sessionStateByName (const BString& name) const
{
    auto found = isRemembered (name) ? SessionState::pending : SessionState::idle;
    for (const auto& session : getSessions())
        if (session->getStatus().connected && session->getRemoteIdentity().name == name)
        {
            found = sessionState (*session);
            if (found == SessionState::authenticated)
                break;
        }
    return found;
}

bool NetMidiServer::hasSessionFrom (const NetMidiIdentity& peer) const
{
    const auto all = getSessions();
    return std::any_of (all.begin(), all.end(),
                        [&] (const Session& session)
                        {
                            const auto client = session->getRemoteIdentity();
                            return session->getStatus().connected && client.name == peer.name
                                   && client.address.sameHost (peer.address);
                        });
}

NetMidiServer::Session NetMidiServer::findSessionByName (const BString& name) const
{
    Session last;
    for (const auto& session : getSessions())
        if (session->getRemoteIdentity().name.equals (name, true))
        {
            if (session->getStatus().peerCapabilities != 0)
                return session;
            last = session;
        }
    return last;
}

void NetMidiServer::onDirectoryChanged()
{
    for (const auto& session : getSessions())
        if (session->getStatus().connected)
            session->sendPacket (QTMNP_MT_KeepAlive);
}

// --- Acceptance ---------------------------------------------------------------------------------------

bool NetMidiServer::acceptSession (const NetMidiIdentity& client)
{
    if (findPendingConnection (client) == nullptr)
        return false;
    Tarv::logWarning ("BNetMIDIServer: accepting client: %s (%s)", client.name.c_str(),
                      addressOf (client).c_str());
    return TCP_MIDI_Server::acceptSession (client);
}

bool NetMidiServer::acceptByName (const BString& name)
{
    for (const auto& session : getSessions())
    {
        const auto client = session->getRemoteIdentity();
        if (client.name == name && session->getProgress().requestReported)
        {
            Tarv::logInfo ("BNetMIDIServer: accepting client by name: %s (%s)", name.c_str(),
                           addressOf (client).c_str());
            return acceptSession (client);
        }
    }
    return false;
}

void NetMidiServer::onSessionRequest (ClientConnection& session, const NetMidiIdentity& client, bool repeated)
{
    const auto* name = client.name.c_str();
    if (! repeated)
        Tarv::logInfo ("BNetMIDIServer: incoming connection request from client '%s'", name);

    BString refusal;
    ConnectionRequestFacts facts;
    facts.hasWholeIdentity = client.name.length() >= 2 && client.app.length() >= 2;
    facts.isVetoed =
        facts.hasWholeIdentity && ! manager.askMayConnect (client, ConnectionKind::incoming, refusal);
    facts.allowsAll = manager.isAllowAllConnections();
    facts.isInRejectList = manager.isInRejectList (client);
    facts.isInAcceptList = manager.isInAcceptList (client);
    facts.isRemembered = isRemembered (client.name);
    facts.gavePassword = session.isPasswordAuthenticated();
    facts.trustsPassword = trustsPassword();

    switch (decideAcceptance (facts))
    {
        case Acceptance::incompleteIdentity:
            session.onError ("identity is incomplete");
            break;
        case Acceptance::vetoed:
            session.onError (refusal);
            break;
        case Acceptance::rejected:
            session.onError ("auto-rejected");
            break;
        case Acceptance::acceptedByPassword:
            Tarv::logInfo ("BNetMIDIServer: auto-accepting request from '%s': client authenticated with "
                           "password",
                           name);
            session.accept (client);
            break;
        case Acceptance::acceptedAsRemembered:
            Tarv::logInfo ("BNetMIDIServer: auto-accepting incoming connection from '%s' because it was "
                           "connected before (currentlyAutoAcceptClients)",
                           name);
            session.accept (client);
            break;
        case Acceptance::accepted:
            session.accept (client);
            break;
        case Acceptance::askUser:
            if (repeated)
                break;
            manager.connectionListeners.callOldestFirst ([&] (NetMidiConnectionListener& listener)
                                                         { listener.incomingConnectionRequested (client); });
            manager.startAlertTimer();
            break;
    }
}

// --- Begin and end of a session -----------------------------------------------------------------------

qResult NetMidiServer::createPorts (ClientConnection&, const NetMidiIdentity& client, uint8_t,
                                    std::shared_ptr<MIDI_Port>& made)
{
    made = manager.getOrCreateDevice ({ client, ConnectionKind::incoming });
    return {};
}

void NetMidiServer::onSessionEstablished (ClientConnection& session, const NetMidiIdentity& client)
{
    Tarv::logWarning ("BNetMIDIServer: connection authenticated with remote client '%s' (%s)",
                      client.name.c_str(), addressOf (client).c_str());
    rememberClient (client.name);
    manager.joinDevice (session, { client, ConnectionKind::incoming });

    // The peer needs only one connection. Its device goes on with this one.
    const auto own = manager.findClientByTarget (client.name);
    if (own != nullptr && ! own->getTarget().name.isEmpty() && own->getSessionState() != SessionState::idle)
        own->onError ("double connection on client");
}

void NetMidiServer::onClientDisconnected (ClientConnection& session, const NetMidiIdentity& client,
                                          const BString& reason)
{
    const auto code = serverDisconnectCode (reason);
    const NetMidiDev::End end{ { client, ConnectionKind::incoming },
                               code,
                               reason,
                               ! isFinalForServer (code) };
    const auto device = std::dynamic_pointer_cast<NetMidiDev> (session.getPort());
    const auto leaving = device == nullptr ? NetMidiDev::Leaving::neverJoined : device->leave (session, end);
    if (leaving == NetMidiDev::Leaving::othersRemain)
        return;

    Tarv::logWarning ("BNetMIDIServer: disconnected from client '%s' (%s): %s", client.name.c_str(),
                      addressOf (client).c_str(), reason.c_str());
    if (leaving == NetMidiDev::Leaving::neverJoined)
    {
        // Whoever was never let in changes nothing here, whatever name he came with.
        manager.notifyConnectionClosed (end);
        manager.notifyConnectionState (end.peer, sessionStateByName (client.name));
        return;
    }

    if (end.isPending)
        rememberClient (client.name);
    else
        forgetClient (client.name);
    if (code == DisconnectCode::shutdown || code == DisconnectCode::dropped)
        manager.queryAllNow();
    manager.queueDeviceUpdate (device);
}

} // namespace Tr
