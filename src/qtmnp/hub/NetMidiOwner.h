#pragma once

#include "netmidi/ports/PeerPort.h"
#include "qtmnp/hub/NetMidiDev.h"
#include "qtmnp/hub/NetMidiManager.h"

#include <functional>
#include <memory>

namespace Tr
{

class NetMidiClients;
class NetMidiDirectory;
class NetMidiServer;

// What the clients, the server and the devices of peers report to their manager, and what they ask it. The
// user's choices and the listeners are in NetMidiManager. Thread-safe.
class NetMidiOwner : public NetMidiManager
{
public:
    virtual ~NetMidiOwner() = default;

    // --- Reports. Call these without a lock, because they call listeners. -------------------------------

    // Call this when a session has been established. It gets the ports of its device.
    virtual void joinDevice (TCP_MIDI_Transceiver&, const NetMidiDev::Peer&) = 0;

    // Call this when the state of a connection has changed. Also does the work of peerChanged.
    virtual void notifyConnectionState (const NetMidiDev::Peer&, SessionState) = 0;

    // Updates the peer's virtual port. Call this when a session has begun or ended, and when the peer becomes
    // expected or is no longer expected.
    virtual void peerChanged (const PeerKey&) = 0;

    // Call the first one when a session with ports has ended, and the second one when an attempt to connect
    // has ended before it had ports, and isn't repeated.
    virtual void reportEnd (const NetMidiDev::End&, const PeerPort::Ends& entries) = 0;
    virtual void notifyConnectionClosed (const NetMidiDev::End&) = 0;

    virtual void forgetPeer (const PeerKey&) = 0; // call this when the connection has ended for good
    virtual void startAlertTimer() = 0;           // call this when the user has to be asked something

    // --- Questions --------------------------------------------------------------------------------------

    virtual NetMidiIdentity getLocalIdentity() = 0; // what peers learn about this computer

    // Takes over a new host name of this computer. A server name that the user chose stays.
    virtual void checkHostNameChange() = 0;

    virtual bool isShuttingDown() const = 0;

    // Asks all listeners. If one of them refuses, sets the reason for the peer and returns false.
    virtual bool askMayConnect (const NetMidiIdentity&, ConnectionKind, Tarv::BString& reason) const = 0;

    // The established session with this peer, whichever side began it. Null if there is none.
    virtual std::shared_ptr<TCP_MIDI_Transceiver> findSession (const PeerKey&) const = 0;

    // Visits all sessions that are connected or connecting.
    virtual void visitSessions (const std::function<void (TCP_MIDI_Transceiver&)>&) const = 0;

    // The device of this peer, whichever side connected.
    virtual std::shared_ptr<NetMidiDev> getOrCreateDevice (const NetMidiDev::Peer&) = 0;

    // --- The other parts --------------------------------------------------------------------------------

    virtual NetMidiDirectory* getDirectory() = 0;
    virtual NetMidiServer& getServer() = 0;
    virtual NetMidiClients& getClients() = 0;
};

} // namespace Tr
