#pragma once

#include "foundation/ListenerList.h"
#include "midi/ports/ByteParser.h"
#include "netmidi/Heartbeat.h"
#include "netmidi/PeerQuestion.h"
#include "platform/lock.h"
#include "qtmnp/session/MIDI_Port.h"
#include "qtmnp/session/PlayedBytes.h"
#include "qtmnp/session/SessionSubPorts.h"
#include "qtmnp/session/qThread.h"
#include "qtmnp/wire/MessageTypes.h"
#include "qtmnp/wire/NetMidiIdentity.h"
#include "qtmnp/wire/PacketCodec.h"
#include "qtmnp/wire/PacketStream.h"

#include <atomic>
#include <bitset>
#include <memory>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

// One end of a session: a TCP connection over which two programs play MIDI together. Its own thread reads,
// answers and watches the peer; any thread may send and may end the session.
//
// Sessions are shared objects. Whoever works on one holds it by a pointer; its owner calls release() before
// it drops its own. The last pointer deletes it, now or when its thread has ended.
//
// The hooks for derived classes are called without a lock unless they say otherwise: on the session's thread,
// or on the thread that accepts or ends the session.
class TCP_MIDI_Transceiver : public MIDI_Port,
                             public qThread,
                             public SessionSubPorts,
                             public std::enable_shared_from_this<TCP_MIDI_Transceiver>
{
protected:
    struct Connection;

public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void connectionStateChanged (TCP_MIDI_Transceiver*) {}

        // The session is over for good, its object goes soon.
        virtual void connectionDestroyed (TCP_MIDI_Transceiver*) {}
    };

    // The only way to make a session of any class.
    template <typename Session, typename... Arguments>
    static std::shared_ptr<Session> make (Arguments&&... arguments)
    {
        std::shared_ptr<Session> session (new Session (std::forward<Arguments> (arguments)...), dispose);
        session->joinLiveSessions();
        return session;
    }

    // All sessions of the program that are not destroyed, oldest first.
    static std::vector<std::shared_ptr<TCP_MIDI_Transceiver>> liveSessions();

    // Of this session, and of all sessions. Both are called newest first, this session's own first.
    Tarv::ListenerList<Listener> listeners;
    static Tarv::ListenerList<Listener>& listenersOfAll();

    // Whether sessions drop a peer that has fallen silent. The manager switches it on.
    static std::atomic<bool> heartbeatEnabled;

    // Seconds, for all times of sessions. Tests set a clock of their own.
    static std::atomic<double (*)()> clock;

    // Where the session stands, all read at the same moment.
    struct Status
    {
        bool connecting = false;
        bool connected = false; // with an open socket
        bool established = false;
        bool connectRequested = false; // A client's thread is to connect, or is at it.
        bool capsKnown = false;
        uint8_t peerCapabilities = 0;      // 0 while unknown
        std::optional<double> lastReceive; // of a whole packet
    };

    Status getStatus() const;

    Tr::NetMidiIdentity getLocalIdentity() const;
    Tr::NetMidiIdentity getRemoteIdentity() const;
    Tarv::BString getLastError() const; // why the last session ended

    const Tarv::BString& getLogTag() const { return logTag; }

    uint8_t getLocalCapabilities() const { return localCapabilities; }

    // It outlasts the end of the session, up to the next connection, so that the owner finds what belonged to
    // it.
    std::shared_ptr<MIDI_Port> getPort() const; // from createPorts; null when there is none

    // Who somebody else is who says that he is this session's peer: see PeerQuestion.
    Tr::Newcomer judgeNewcomer (bool isSure);

    // The port plays to this session from now on. Several may share one port: it plays to the last of them.
    void linkFromPort();

    // Whether the peer offers sub-ports that this side can use.
    bool supportsSubPorts() const;

    virtual bool isPasswordAuthenticated() const { return false; }

    virtual Tarv::BString getName() const = 0;

    virtual void setLocalIdentity (const Tr::NetMidiIdentity&);

    // To the peer, in as many packets as it takes; two runs never mix. Nothing happens without a connection,
    // nor when too much waits for the peer already. Sending never waits, and never ends the session: its own
    // thread does that when the peer can't be reached.
    void sendMidi (const uint8_t* bytes, int length) override;
    void sendOsc (const uint8_t* bytes, int length) override; // Nothing calls this yet.

    // One packet. False without a connection.
    bool sendPacket (uint8_t type, qtmnp::Bytes payload = {});

    // As many packets as the bytes take, each with the header in front.
    bool sendRun (uint8_t type, qtmnp::Bytes header, qtmnp::Bytes bytes);

    // Ends the session and tells the peer why. Every end goes through here. A second one during the first
    // does nothing, whatever thread it comes from.
    virtual void onError (const Tarv::BString& reason);

    // The connection is gone or of no use, so the peer is told nothing. The reason gets "remote " in front.
    virtual void disconnect (const Tarv::BString& reason);

    // Finds out soon whether the peer is still there. When this computer has slept, what he has played
    // meanwhile may still come.
    void askPeer (bool hasSlept = false);

    // The peer gives no sign of life. It gets no farewell either.
    void endAsStale();

    bool isEnding() const;

    // True when an end of this session is under way further up on this very thread: no new connection can
    // begin before it has returned.
    bool isInsideEnd() const;

    // Ends all for good. Also done when the last pointer goes.
    virtual void destroy();
    bool isDestroyed() const;

    // For the owner, before it drops its pointer.
    virtual void release() { destroy(); }

    // Takes the next step towards the session, if one is due.
    virtual void advanceSession();

    void notifyStateChanged();

protected:
    // Named after its thread.
    TCP_MIDI_Transceiver (const Tarv::BString& threadName, uint8_t capabilities,
                          const Tr::NetMidiIdentity& identity);
    ~TCP_MIDI_Transceiver() override;

    virtual void onStateChanged() {}

    virtual void onSessionEstablished();

    // The peer has been asked and silent since then. True when he is found where this session doesn't lead:
    // it ends. Called twice a second, on the session's thread.
    virtual bool lookForPeer (double /*silentSince*/) { return false; }

    // Cuts the links between the session and its port.
    virtual void detachPorts() { unlinkPort(); }

    // A session or an attempt has ended. getPort() still tells what belonged to it.
    virtual void onDisconnected (const Tr::NetMidiIdentity& /*peer*/, const Tarv::BString& /*reason*/) {}

    virtual void handleMessage (uint8_t type, qtmnp::Bytes payload);

    // For handleMessage: each type is reported once, so that a stranger can't fill the log.
    bool isFirstIgnored (uint8_t type);

    // Connected, and no end has begun.
    bool isUp() const REQUIRES (lock) { return status.connected && endingThread == std::thread::id(); }

    // Whether the session has all it needs to be established.
    virtual bool isReadyToEstablish() const REQUIRES (lock) = 0;

    // Whether the peer may no longer change what it says about itself.
    virtual bool isIdentityFixed() const REQUIRES (lock) { return false; }

    // False when the peer's identity is fixed, or the connection is gone.
    bool setRemoteIdentity (const Tr::NetMidiIdentity&);

    //==============================================================================
    // A connection with its signs of life. The thread that works with one never touches the next.
    struct Connection : PacketStream
    {
        using PacketStream::PacketStream;
        Heartbeat heartbeat;
        PlayedBytes midi;
        std::optional<double> lastCapsRequest;
        std::atomic<bool> hasSlept{ false };

        // Of the session's thread.
        double catchesUpUntil = 0;
        std::optional<double> lastLook;
    };

    // Waits for an end that is under way. False inside such an end.
    bool waitForEnd();

    static qResult setSocketBufferSizes (const platform::Socket&);

    // The session begins anew with this one. False once it is destroyed.
    bool startConnection (const std::shared_ptr<Connection>&, const Status&);

    // Its attempt to connect was successful, or not. False when it is no longer the session's.
    bool setConnected (const std::shared_ptr<Connection>&);
    bool dropConnection (const std::shared_ptr<Connection>&);

    std::shared_ptr<Connection> getConnection() const;
    bool isCurrent (const std::shared_ptr<Connection>&) const;

    // Reads and handles packets until the connection ends, or the thread is to stop.
    void receivePackets (const std::shared_ptr<Connection>&);

    void requestCaps();

    //==============================================================================
    // The steps in which a session becomes established. They are taken once, by one thread; false for
    // everybody else, and when the session isn't ready. An end on another thread meanwhile is reported only
    // after these steps, so that the owner hears of both in their order.
    class Establishing
    {
    public:
        explicit Establishing (TCP_MIDI_Transceiver&);
        ~Establishing();

        Establishing (const Establishing&) = delete;
        Establishing& operator= (const Establishing&) = delete;

        explicit operator bool() const { return isMine; }

    private:
        TCP_MIDI_Transceiver& session;
        bool isMine;
    };

    // Inside these steps. False when the session has ended.
    bool setEstablished();

    // What both sides are capable of goes from the peer to the port, and from the port to the peer.
    void linkToPort (const std::shared_ptr<MIDI_Port>&);
    void unlinkPort();

    uint8_t commonCapabilities() const;

    // Nothing is called while it is held.
    mutable Mutex lock;
    Status status GUARDED_BY (lock);
    Tr::NetMidiIdentity localIdentity GUARDED_BY (lock);
    Tr::NetMidiIdentity remoteIdentity GUARDED_BY (lock);
    Tarv::BString lastError GUARDED_BY (lock);

    Tarv::BString logTag; // Set in constructors only.

private:
    struct End
    {
        Tr::NetMidiIdentity peer;
        Tarv::BString reason;
        bool hadSession;
    };

    static void dispose (TCP_MIDI_Transceiver*);
    void joinLiveSessions();

    std::shared_ptr<Connection> getConnected() const; // Null unless one stands.

    bool hasStoodStill (Connection&);
    bool receivePacket (Connection&);
    bool checkHeartbeat (Connection&);
    void endNotes (Connection&);
    void catchUpWithPeer();

    void reportEnd (const End&);

    const uint8_t localCapabilities;

    std::shared_ptr<Connection> connection GUARDED_BY (lock);
    std::shared_ptr<MIDI_Port> sessionPort GUARDED_BY (lock);
    bool destroyed GUARDED_BY (lock) = false;
    std::thread::id endingThread GUARDED_BY (lock);
    std::thread::id establishingThread GUARDED_BY (lock); // The default value stands for none.
    std::optional<End> endToReport GUARDED_BY (lock);
    Condition ended;

    std::bitset<256> typesIgnored; // Of the session's thread.
    std::atomic<int64_t> packetsReceived{ 0 };
    Tr::PeerQuestion peerQuestion;
};
