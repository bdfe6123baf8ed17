#pragma once

#include "foundation/ListenerList.h"
#include "platform/lock.h"
#include "qtmnp/session/QTMNP_SubPort.h"
#include "qtmnp/wire/PacketCodec.h"
#include "qtmnp/wire/SubPortMessages.h"

#include <functional>
#include <map>
#include <memory>
#include <vector>

// The part of a session that deals with sub-ports: the ports themselves, the lists that the peer sends of
// his, and who wants them. TCP_MIDI_Transceiver is the only derived class.
//
// A client keeps its sub-ports when it connects again. Any thread may call everything.
class SessionSubPorts
{
public:
    using SubPortList = std::vector<QTMNP_SubPort_Info>;

    // Called newest first, those of this session before those of all.
    class SubPortListener
    {
    public:
        virtual ~SubPortListener() = default;

        virtual void subPortAdded (QTMNP_SubPort&) {}

        // The peer wants the list of our ports from now on, or no longer.
        virtual void subPortListSubscription (TCP_MIDI_Transceiver&, int /*type*/, bool /*subscribe*/) {}

        // The peer waits for an answer: see QTMNP_SubPort::grant and close.
        virtual void subPortOpenRequested (QTMNP_SubPort&, uint16_t /*directions*/) {}
    };

    class SubPortListSubscriber
    {
    public:
        virtual ~SubPortListSubscriber() = default;
        virtual void subPortListReceived (TCP_MIDI_Transceiver&, int type, const SubPortList&) = 0;
    };

    Tarv::ListenerList<SubPortListener> subPortListeners;
    static Tarv::ListenerList<SubPortListener>& subPortListenersOfAll();

    // --- Consumer: the ports of the peer. Names are compared ignoring case. -----------------------------

    // Null without a name, and when there are too many.
    std::shared_ptr<QTMNP_SubPort> getOrCreateSubPort (const QTMNP_SubPort_Info&);
    std::shared_ptr<QTMNP_SubPort> findSubPort (int type, const Tarv::BString& name) const;

    // The Direct MIDI ports of the peer: the list that is there already at once, and every new one.
    void subscribeSubPortList (SubPortListSubscriber*);
    void unsubscribeSubPortList (SubPortListSubscriber*);

    // --- Provider ---------------------------------------------------------------------------------------

    // False when the session ended on the way.
    bool sendSubPortList (int type, const SubPortList&);

    // --- Both -------------------------------------------------------------------------------------------

    // Those of one side. Ends early when the session is destroyed.
    void forEachSubPort (int type, bool isLocal, const std::function<void (QTMNP_SubPort&)>&) const;

protected:
    explicit SessionSubPorts (TCP_MIDI_Transceiver& owner) : ownSession (owner) {}

    ~SessionSubPorts() = default;

    // Of an established session whose two sides agreed on sub-ports.
    void handleSubPortMessage (uint8_t type, qtmnp::Bytes payload);

    // The peer has been silent for some seconds. On the thread that handles his messages.
    void endNotesOfSubPorts();
    void catchUpSubPorts();

    // The session has become established, has ended, or is destroyed.
    void subscribeAgain();
    void endSubPorts();
    void detachSubPorts();

private:
    using SubPorts = std::vector<std::shared_ptr<QTMNP_SubPort>>;

    template <typename Function>
    void callListeners (Function&&);

    SubPorts getSubPorts() const;
    std::shared_ptr<QTMNP_SubPort> subPortAt (uint16_t index) const;
    std::shared_ptr<QTMNP_SubPort> add (const QTMNP_SubPort_Info&, bool isLocal) REQUIRES (subPortLock);
    void sendSubscription (bool subscribe);

    void handle (const qtmnp::SubPortListSubscribe&);
    void handle (const qtmnp::SubPortListPage&);
    void handle (const qtmnp::SubPortOpen&);

    TCP_MIDI_Transceiver& ownSession;
    Tarv::ListenerList<SubPortListSubscriber> subscribers;
    Mutex listRun; // Held while all pages of a list go out.

    mutable Mutex subPortLock; // Nothing is called while it is held.
    bool detached GUARDED_BY (subPortLock) = false;
    SubPorts subPorts GUARDED_BY (subPortLock); // by local index
    std::map<int, qtmnp::SubPortListReader> pages GUARDED_BY (subPortLock);
    std::map<int, SubPortList> remoteLists GUARDED_BY (subPortLock); // the last whole one of each type
};
