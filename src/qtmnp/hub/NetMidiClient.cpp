#include "qtmnp/hub/NetMidiClient.h"

#include "foundation/Clock.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/Random.h"
#include "midi/ports/MidiManager.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"

#include <algorithm>
#include <utility>

namespace Tr
{

using Tarv::BNetAddress;
using Tarv::BString;

namespace
{

// Two computers that were started together must not stay in step.
int jitter()
{
    return Tarv::randomRange (0, 255);
}

bool isMidiStopped()
{
    const auto* midiManager = MidiManager::getExisting();
    return midiManager == nullptr || midiManager->isStopped();
}

} // namespace

NetMidiClient::NetMidiClient (NetMidiManagerImpl& owner) :
    TCP_MIDI_Client ({}),
    manager (owner),
    retryTimer ("NetMidiClient", this, 1000, false, "NetMidiClient.pendingTimer")
{
    logTag = logTag.replaceFirst ("TCP_MIDI_Client", "Client");
    localIdentity = manager.getLocalIdentity();
    manager.directoryListeners.add (this);
}

void NetMidiClient::destroy()
{
    isClosing = true;
    manager.removeClient (this);
    manager.directoryListeners.remove (this);
    TCP_MIDI_Client::destroy();
    retryTimer.stopAndWait();
}

// --- State --------------------------------------------------------------------------------------------

NetMidiClient::Target NetMidiClient::getTarget() const
{
    const std::lock_guard hold (targetLock);
    return target;
}

void NetMidiClient::setTarget (const BString& name)
{
    const std::lock_guard hold (targetLock);
    if (target.name == name)
        return;
    target.name = name;
    target.identity.clear();
    target.identity.name = name;
    looksAgain = false;
}

void NetMidiClient::refreshTargetIdentity()
{
    const auto name = getTarget().identity.name;
    const auto known = name.isEmpty() ? std::nullopt : manager.findServer (name);
    const std::lock_guard hold (targetLock);
    if (known && target.identity.name == name)
        target.identity = *known;
}

bool NetMidiClient::isBusy() const
{
    const auto now = getStatus();
    return now.connecting || now.connectRequested || now.connected;
}

SessionState NetMidiClient::getSessionState() const
{
    const auto now = getStatus();
    const auto wanted = getTarget();
    if (wanted.name.isEmpty())
        return SessionState::idle;
    if (now.connected)
        return now.established ? SessionState::authenticated : SessionState::authenticating;
    return now.connecting   ? SessionState::connecting
           : wanted.pending ? SessionState::pending
                            : SessionState::idle;
}

ConnectionFacts::Client NetMidiClient::getFacts() const
{
    const auto now = getStatus();
    const auto wanted = getTarget();
    const auto asked = getPasswordState();
    return { wanted.name,     wanted.identity, now.connecting,  now.connected,
             now.established, wanted.pending,  asked.requested, asked.sent };
}

void NetMidiClient::onStateChanged()
{
    const auto now = getSessionState();
    const auto wanted = getTarget();
    Tarv::logInfo ("%s: connection with server %s: %s", tag().c_str(), wanted.name.c_str(),
                   connectionStateName (now));
    manager.notifyConnectionState ({ wanted.identity, ConnectionKind::outgoing }, now);
}

// --- Trying again -------------------------------------------------------------------------------------

void NetMidiClient::setPending (bool wanted)
{
    const bool on = wanted && manager.arePendingConnectionsEnabled();
    {
        const std::lock_guard hold (targetLock);
        if (std::exchange (target.pending, on) == on)
            return;
    }
    if (! on)
        retryTimer.stop();
    else if (! manager.isShuttingDown())
        Tarv::logInfo ("%s: connection to '%s' : PENDING", tag().c_str(), getTarget().name.c_str());
    notifyStateChanged();
}

void NetMidiClient::startPendingTimer (int delay)
{
    if (getTarget().pending)
        startTimer (delay);
}

void NetMidiClient::startTimer (int delay)
{
    if (isClosing || manager.isShuttingDown())
        return;
    const auto now = Tarv::longMillisecondsSinceStart();
    const std::lock_guard hold (targetLock);
    if (retryTimer.isRunning() && nextAttempt > now && nextAttempt <= now + delay)
        return;
    nextAttempt = now + delay;
    retryTimer.interval = std::max (delay, 1);
    retryTimer.start();
}

void NetMidiClient::onDirectoryChanged()
{
    if (! getTarget().name.isEmpty())
        startPendingTimer (50);
}

void NetMidiClient::onTimer (Tarv::BTimer*)
{
    const auto self = weak_from_this().lock();
    const auto name = getTarget().name;
    if (self == nullptr || name.isEmpty() || isBusy())
        return;
    if (looksAgain.exchange (false)
        && manager.getServer().sessionStateByName (name) != SessionState::authenticated)
        setPending (true);
    if (getTarget().pending)
        connectAgain (name);
}

// --- Connecting ---------------------------------------------------------------------------------------

bool NetMidiClient::connectTo (const BString& name, bool deferred)
{
    if (isBusy())
    {
        Tarv::logInfo ("%s: connecting to server: %s --> already connecting or connected", tag().c_str(),
                       name.c_str());
        return true;
    }
    setTarget (name);
    setPending (true);
    if (isMidiStopped()) // The manager tells when it starts.
        return true;
    if (deferred || isInsideEnd())
    {
        startPendingTimer (1);
        return true;
    }
    return attempt (name, 1000);
}

void NetMidiClient::connectAgain (const BString& name)
{
    if (! isMidiStopped())
        attempt (name, 2000);
}

// One thread at a time does it.
bool NetMidiClient::attempt (const BString& name, int retryDelay)
{
    if (isAttempting.exchange (true))
    {
        startPendingTimer (50); // The other may have had an older target.
        return true;
    }
    const bool result = findAndConnect (name, retryDelay);
    isAttempting = false;
    return result;
}

bool NetMidiClient::findAndConnect (const BString& name, int retryDelay)
{
    Tarv::logInfo ("%s: try to connect to server: %s", tag().c_str(), name.c_str());
    const auto server = manager.findServer (name);
    if (! server)
    {
        // The next attempt comes with a change of the directory.
        Tarv::logInfo ("%s: remote server not found: %s, will retry", tag().c_str(), name.c_str());
        return getTarget().pending;
    }

    if (! (server->name == name))
        if (const auto other = manager.findClientByTarget (server->name);
            other != nullptr && other.get() != this)
        {
            setPending (false);
            setTarget ({}); // Free from now on.
            return other->connectTo (server->name, false);
        }

    switch (manager.getServer().sessionStateByName (name))
    {
        case SessionState::authenticated:
            Tarv::logInfo ("%s: already have an authenticated session from remote: %s", tag().c_str(),
                           name.c_str());
            setPending (false);
            return false;

        case SessionState::authenticating:
        case SessionState::connecting:
            Tarv::logInfo ("%s: already has an incoming session from remote '%s': accept it", tag().c_str(),
                           name.c_str());
            // Somebody else with its name, who is not let in, keeps nobody from the server.
            if (! manager.getServer().acceptByName (name) && ! manager.getServer().hasSessionFrom (*server))
                break;
            startPendingTimer (1000 + jitter());
            return true;

        default:
            break;
    }
    return connectTo (*server, retryDelay);
}

bool NetMidiClient::connectTo (const NetMidiIdentity& server, int retryDelay)
{
    const auto name = getTarget().name;
    {
        const std::lock_guard hold (targetLock);
        target.identity = server;
        submittedPassword.clear();
    }

    BString refusal;
    if (! manager.askMayConnect (server, ConnectionKind::outgoing, refusal))
    {
        Tarv::logWarning ("%s: connection to server '%s' cancelled by local user (%s)", tag().c_str(),
                          name.c_str(), refusal.c_str());
        setPending (false);
        manager.notifyConnectionClosed (
            { { server, ConnectionKind::outgoing }, DisconnectCode::notAllowed, refusal, false });
        return false;
    }

    const auto address = server.address.fromMappedIPv6();
    Tarv::logInfo ("%s: connecting to '%s' [%s]", tag().c_str(), server.name.c_str(),
                   address.toStringWithPort().c_str());
    if (getLocalIdentity().name.isEmpty())
        manager.checkHostNameChange();

    // 0.0.0.0 would be this computer.
    const auto result = address.isIPv4() && address.hasAddress()
                            ? TCP_MIDI_Client::connect (server, address)
                            : qResult::failure ("The server has no IPv4 address.");
    if (result.failed)
    {
        Tarv::logInfo ("%s: error connecting to '%s' (%s), will retry", tag().c_str(), name.c_str(),
                       result.text().c_str());
        startPendingTimer (retryDelay + jitter());
        return getTarget().pending;
    }
    Tarv::logWarning ("%s: waiting for '%s' to authenticate...", tag().c_str(), name.c_str());
    return true;
}

qResult NetMidiClient::connect (const NetMidiIdentity&, const BNetAddress&)
{
    return qResult::failure ({});
}

qResult NetMidiClient::execute()
{
    const auto result = TCP_MIDI_Client::execute();
    startPendingTimer (2000 + 2 * jitter());
    return result;
}

// --- The session --------------------------------------------------------------------------------------

// The server is who the user asked for, whatever it calls itself meanwhile: otherwise it could take over the
// ports of another peer.
qResult NetMidiClient::createPorts (const NetMidiIdentity&, uint8_t, std::shared_ptr<MIDI_Port>& port)
{
    port = manager.getOrCreateDevice ({ getTarget().identity, ConnectionKind::outgoing });
    return {};
}

void NetMidiClient::onSessionEstablished()
{
    TCP_MIDI_Client::onSessionEstablished();
    if (! getStatus().established) // Without its ports it has ended.
        return;

    const auto server = getTarget();
    Tarv::logWarning ("%s: connection authenticated with '%s'", tag().c_str(), server.name.c_str());
    BString accepted;
    {
        const std::lock_guard hold (targetLock);
        std::swap (accepted, submittedPassword);
    }
    if (! accepted.isEmpty())
        manager.setClientPassword (server.identity.name, accepted);

    // From now on this computer is the one that connects.
    manager.getServer().forgetClient (server.name);
    manager.joinDevice (*this, { server.identity, ConnectionKind::outgoing });
}

void NetMidiClient::onError (const BString& reason)
{
    const auto code = disconnectReasonCode (reason);
    const auto wanted = getTarget();
    const bool isFinal = isFinalForClient (code);
    const bool wasBusy = isBusy();
    if (code != DisconnectCode::other && (wasBusy || isFinal))
        Tarv::logWarning ("%s: disconnected from '%s': %s", tag().c_str(), wanted.name.c_str(),
                          reason.c_str());
    if (isFinal)
    {
        looksAgain = false;
        setPending (false);
    }
    TCP_MIDI_Client::onError (reason);

    if (isFinal && ! wasBusy) // The user gives up a connection that was to come back.
        manager.releaseDevicePorts ({ wanted.identity, ConnectionKind::outgoing },
                                    code == DisconnectCode::doubleConnection);
    if (code == DisconnectCode::doubleConnection)
    {
        looksAgain = true;
        startTimer (1000 + jitter());
    }
}

void NetMidiClient::onDisconnected (const NetMidiIdentity&, const BString& reason)
{
    const auto code = disconnectReasonCode (reason);
    const bool triesAgain = ! isFinalForClient (code);
    if (triesAgain)
        manager.queryAllNow();
    setPending (triesAgain);

    // After a double connection the peer is still there, or soon again.
    const NetMidiDev::Peer peer{ getTarget().identity, ConnectionKind::outgoing };
    const NetMidiDev::End end{ peer, code, reason, triesAgain || code == DisconnectCode::doubleConnection };
    const auto device = std::dynamic_pointer_cast<NetMidiDev> (getPort());
    switch (device == nullptr ? NetMidiDev::Leaving::neverJoined : device->leave (*this, end))
    {
        case NetMidiDev::Leaving::othersRemain:
            break;

        case NetMidiDev::Leaving::wasLast:
            manager.queueDeviceUpdate (device);
            break;

        case NetMidiDev::Leaving::neverJoined:
            manager.releaseDevicePorts (peer, end.isPending);
            if (! getTarget().pending)
                manager.notifyConnectionClosed (end);
            manager.notifyConnectionState (peer, getSessionState());
            break;
    }
    startPendingTimer (2000 + 2 * jitter());
}

// --- Passwords ----------------------------------------------------------------------------------------

void NetMidiClient::sendPassword (const BString& text)
{
    if (getPasswordState().requested)
    {
        const std::lock_guard hold (targetLock);
        submittedPassword = text;
    }
    TCP_MIDI_Client::sendPassword (text);
}

void NetMidiClient::onPasswordRequested()
{
    const auto server = getTarget();
    const auto stored = manager.getClientPassword (server.identity.name);
    if (! stored.isEmpty() && ! getPasswordState().sent)
    {
        Tarv::logInfo ("%s: submitting stored password", tag().c_str());
        sendPassword (stored);
        return;
    }
    Tarv::logWarning ("%s: remote server '%s' requires password", tag().c_str(), server.name.c_str());
    askForPassword (false);
}

void NetMidiClient::onPasswordIncorrect()
{
    Tarv::logWarning ("%s: provided password to remote server '%s' was incorrect", tag().c_str(),
                      getTarget().name.c_str());
    askForPassword (true);
}

void NetMidiClient::askForPassword (bool previousWasWrong)
{
    NetMidiIdentity server;
    {
        const std::lock_guard hold (targetLock);
        submittedPassword.clear();
        server = target.identity;
    }
    manager.connectionListeners.callOldestFirst ([&] (NetMidiConnectionListener& listener)
                                                 { listener.passwordRequested (server, previousWasWrong); });
    manager.startAlertTimer();
}

} // namespace Tr
