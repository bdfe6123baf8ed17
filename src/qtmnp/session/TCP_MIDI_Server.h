#pragma once

#include "foundation/net/BNetWatcher.h"
#include "platform/lock.h"
#include "platform/sockets.h"
#include "qtmnp/session/MIDI_Port.h"
#include "qtmnp/session/qThread.h"
#include "qtmnp/wire/MessageTypes.h"
#include "qtmnp/wire/NetMidiIdentity.h"

#include <atomic>
#include <memory>
#include <vector>

// Listens for clients and keeps a session for each. It decides nothing about who may connect: the hooks
// below ask a derived class. They are called without a lock, on the thread of the session, or on the one
// that accepts or ends the session.
//
// A derived class calls stop() in its own destructor, while its hooks still have their members.
class TCP_MIDI_Server : public qThread, public Tarv::BNetWatcher::Listener
{
public:
    class ClientConnection;
    using Sessions = std::vector<std::shared_ptr<ClientConnection>>;

    TCP_MIDI_Server();
    ~TCP_MIDI_Server() override;

    // Listens on this port; 0 takes any free one. A running server stops first.
    qResult start (int newPort);

    // Whether start() would get this port now.
    bool canListenOn (int wantedPort) const;

    // Tells every client "shutdown on server" and waits until all sessions have ended.
    void stop();

    int getPort() const; // the one it listens on

    // What new sessions announce. The server keeps its own address, the one it listens on.
    void setLocalIdentity (const Tr::NetMidiIdentity&);
    Tr::NetMidiIdentity getLocalIdentity() const;

    // To be set before start().
    std::atomic<bool> loopbackOnly{ false };
    std::atomic<uint8_t> connectionCapabilities{ QTMNP_ownCapabilities };

    // All sessions, oldest first, also those that have ended and were not removed yet.
    Sessions getSessions() const;

    // Takes the sessions that have ended out of the list. True when there was one. Any thread may call it,
    // the hooks too.
    bool removeFinishedClients();

    void addressesChanged (const Tarv::BList<Tarv::BNetAddress>& added,
                           const Tarv::BList<Tarv::BNetAddress>& removed) override;

protected:
    friend class ClientConnection;

    // Finds out who the client is, up to its acceptance; see ClientConnection::setPeer. It only looks:
    // nothing of anybody else's ends before the client is let in. False: that isn't clear yet, and it has to
    // wait. Asked about every 500 ms.
    virtual bool identify (ClientConnection&, const Tr::NetMidiIdentity&) { return true; }

    // Asked until the client is asked for one or let in.
    virtual bool requiresPassword (const Tr::NetMidiIdentity&) { return false; }

    enum class PasswordCheck
    {
        wrong,
        right,
        notNeeded // There is no password any more: the client is no longer asked, but has proved nothing.
    };

    virtual PasswordCheck checkPassword (const Tr::NetMidiIdentity&, const Tarv::BString& /*password*/)
    {
        return PasswordCheck::wrong;
    }

    // The client is asked for it, and known.
    virtual void onPasswordRequested (ClientConnection&, const Tr::NetMidiIdentity&) {}

    // A client asks for a decision; called again about every 500 ms, with `repeated` while it awaits one: see
    // ClientConnection::awaitDecision. Then it may be accepted, at once or later.
    virtual void onSessionRequest (ClientConnection&, const Tr::NetMidiIdentity&, bool repeated) = 0;

    // The accepted session gets its local port, which may be none, and takes the place of the client's former
    // one. A failure ends it with the result's text. What the owner puts into `kept` lives until the session
    // stands.
    virtual qResult createPorts (ClientConnection&, const Tr::NetMidiIdentity&, uint8_t commonCapabilities,
                                 std::shared_ptr<MIDI_Port>& port, std::shared_ptr<void>& kept) = 0;

    virtual void onSessionEstablished (ClientConnection&, const Tr::NetMidiIdentity&) {}

    // At every end, first of all. Nothing calls this yet.
    virtual void onPortsDetached (ClientConnection&, const Tr::NetMidiIdentity&,
                                  const Tarv::BString& /*lastError*/)
    {
    }

    // Ask the session whether it was established and what its port was.
    virtual void onClientDisconnected (ClientConnection&, const Tr::NetMidiIdentity&,
                                       const Tarv::BString& /*reason*/)
    {
    }

    qResult execute() override;

private:
    qResult openListenSocket();
    qResult formatStartError (const Tarv::BString& message, int error) const;
    void reopenListenSocket();
    bool makeRoomFor (const Tarv::BNetAddress& peer) const;
    void addClient (const platform::Socket&, const Tarv::BNetAddress& peer);

    mutable Mutex lock;
    Sessions clients GUARDED_BY (lock);
    Tr::NetMidiIdentity localIdentity GUARDED_BY (lock);
    int port GUARDED_BY (lock) = 0;
    platform::Socket listenSocket GUARDED_BY (lock);
    bool isStopping GUARDED_BY (lock) = true; // No client joins the list.
};
