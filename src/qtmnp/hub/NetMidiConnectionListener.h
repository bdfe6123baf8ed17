#pragma once

#include "foundation/BString.h"
#include "qtmnp/hub/ConnectionListing.h"
#include "qtmnp/hub/DisconnectReasons.h"
#include "qtmnp/wire/NetMidiIdentity.h"

namespace Tr
{

class MidiManagerDev;

// Hears of the connections of the own protocol, and has a say in them. Called on the thread of the event,
// without a lock. See NetMidiManager::connectionListeners.
class NetMidiConnectionListener
{
public:
    virtual ~NetMidiConnectionListener() = default;

    // A client waits for the user's decision.
    virtual void incomingConnectionRequested (const NetMidiIdentity&) {}

    virtual void devicePortsReady (const NetMidiIdentity&, ConnectionKind, MidiManagerDev& /*input*/,
                                   MidiManagerDev& /*output*/)
    {
    }

    // The end of a session that had ports.
    virtual void deviceDisconnected (const NetMidiIdentity&, ConnectionKind, DisconnectCode,
                                     const Tarv::BString& /*reason*/, MidiManagerDev& /*input*/,
                                     MidiManagerDev& /*output*/)
    {
    }

    // The end of an attempt that never came so far.
    virtual void connectionClosed (const NetMidiIdentity&, ConnectionKind, bool /*closedLocally*/,
                                   DisconnectCode, const Tarv::BString& /*reason*/)
    {
    }

    virtual void connectionStateChanged (const NetMidiIdentity&, ConnectionKind, SessionState) {}

    // A server wants a password from the user.
    virtual void passwordRequested (const NetMidiIdentity&, bool /*previousWasWrong*/) {}

    // All are asked; the reason goes to the peer. Nothing calls this yet.
    virtual bool mayConnect (const NetMidiIdentity&, ConnectionKind, Tarv::BString& /*reason*/)
    {
        return true;
    }

    // The user, or that of the peer, has given the connection up.
    virtual void peerForgotten (const PeerKey&) {}

    virtual void nameListsChanged() {}

    virtual void allConnectionsAllowed (bool /*areAllowed*/) {} // each time that the user says it

    virtual void localIdentityChanged() {}
};

} // namespace Tr
