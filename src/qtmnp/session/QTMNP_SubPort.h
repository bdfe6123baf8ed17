#pragma once

#include "foundation/BString.h"
#include "foundation/ListenerList.h"
#include "platform/lock.h"
#include "qtmnp/session/PlayedBytes.h"
#include "qtmnp/session/SubPortRules.h"
#include "qtmnp/wire/QTMNP_SubPort_Info.h"

#include <atomic>
#include <cstdint>
#include <memory>

class TCP_MIDI_Transceiver;

// A named MIDI port that one side of a session offers and the other opens, as an object of either side. The
// provider of the port sees it as local. Its session holds it, and so does everybody who works with it.
//
// Any thread may call everything. Listeners are called without a lock, the newest first. Events of two
// threads can arrive in the wrong order: read the status.
class QTMNP_SubPort : public std::enable_shared_from_this<QTMNP_SubPort>
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void subPortDetached (QTMNP_SubPort&) {} // Its session has gone for good.

        virtual void subPortConnecting (QTMNP_SubPort&) {}

        virtual void subPortConnected (QTMNP_SubPort&) {} // Also when other directions are open now.

        virtual void subPortDisconnected (QTMNP_SubPort&, int /*reason*/) {}

        virtual void offeredDirectionsChanged (QTMNP_SubPort&) {}
    };

    class MessageListener
    {
    public:
        virtual ~MessageListener() = default;

        // One whole message, on the thread of the session.
        virtual void subPortData (QTMNP_SubPort&, const uint8_t* bytes, int length) = 0;

        // What comes now was played during a silence of the network.
        virtual void subPortCatchesUp() {}
    };

    using Status = qtmnp::SubPortState;

    // Sessions make their own. One without a session stands for a port that was open once.
    explicit QTMNP_SubPort (const QTMNP_SubPort_Info&);
    QTMNP_SubPort (const QTMNP_SubPort_Info&, bool isLocal, uint16_t localIndex, TCP_MIDI_Transceiver&);

    QTMNP_SubPort (const QTMNP_SubPort&) = delete;
    QTMNP_SubPort& operator= (const QTMNP_SubPort&) = delete;

    const Tarv::BString& getName() const { return name; }

    int getType() const { return type; }

    bool isLocal() const { return local; }

    Status getStatus() const;

    std::shared_ptr<TCP_MIDI_Transceiver> getSession() const; // Null once it has gone.

    Tarv::BString getHost() const; // the peer, or this computer for a local one
    QTMNP_SubPort_Info getInfo() const;

    Tarv::BString displayName() const;               // by the naming mode
    Tarv::BString prefixedName (bool isInput) const; // "From Studio:Keys"
    Tarv::BString identifierText() const;            // "Studio:Keys"

    static Tarv::BString reasonName (int reason);

    // 1: "host:name", else the name alone.
    std::atomic<int> namingMode{ 0 };

    // Where the MIDI manager had it last: output, input. For the family of these ports.
    mutable std::atomic<int> lastPortIndex[2]{ -1, -1 };

    // --- Consumer: false for a local one and without an established session. Without directions it asks
    // for all that the port offers.
    bool requestOpen (uint16_t directions = 0);

    // --- Provider: false for a port of the peer, and without a session.
    bool grant (uint16_t directions, uint8_t reason);

    // What is open and no longer offered closes with the reason.
    void setOfferedDirections (uint16_t directions, bool tellPeer, uint8_t reason);
    void setPortKind (uint8_t kind);

    // --- Both. Also takes back what was requested. False without a session.
    bool close (uint8_t reason);

    // False when the direction isn't open. Several packets stay together.
    bool send (const uint8_t* bytes, int length);

    Tarv::ListenerList<Listener> listeners;
    Tarv::ListenerList<MessageListener> messageListeners;

    static void removeListenerEverywhere (Listener*);

private:
    friend class SessionSubPorts;

    template <typename Step>
    bool change (Step&&);
    void notify (const qtmnp::SubPortStep::Event&);

    // For the session.
    template <typename Message>
    bool handle (const Message&);
    void receive (qtmnp::Bytes midi);
    void endNotes(); // that the peer has left on
    void catchUp();
    void deliver (const uint8_t* message, int length);
    uint16_t incoming() const; // the direction in which the peer plays
    void endSession();         // The next one counts anew.
    void detach();

    const int type;
    const Tarv::BString name;
    const bool local;
    const Tarv::BString host;

    PlayedBytes incomingMidi;

    Mutex sending; // Held while the status changes and what follows from it goes out.

    mutable Mutex lock; // Nothing is called while it is held.
    Status status GUARDED_BY (lock);
    std::weak_ptr<TCP_MIDI_Transceiver> session GUARDED_BY (lock);
};
