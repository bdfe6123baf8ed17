#pragma once

#include "foundation/Published.h"
#include "midi/ports/HeldNotes.h"
#include "netmidi/NetMIDIDeviceBase.h"
#include "netmidi/ServiceName.h"
#include "platform/lock.h"
#include "transports/common/PeerSessions.h"
#include "transports/common/SessionTimers.h"
#include "transports/common/SilenceWatch.h"
#include "transports/rtpmidi/ClockSync.h"
#include "transports/rtpmidi/InvitationRules.h"
#include "transports/rtpmidi/RtpMidiEndings.h"
#include "transports/rtpmidi/RtpMidiRepeats.h"

#include <atomic>
#include <initializer_list>
#include <memory>
#include <span>
#include <utility>
#include <vector>

namespace Tr
{

class RtpMidiFactoryBase;

// One session of RTP-MIDI with one peer. This class holds what both sides do alike: states, clocks, MIDI and
// the end. RtpMidiClientDevice invites, RtpMidiHostDevice is invited.
//
// What is decided about a session is decided under the family's `lock`; MIDI goes out without one. Datagrams
// come on the threads of two sockets; MIDI comes on one of them only. A peer has two ports and is known by
// the address of his control port.
class RtpMidiDevice : public NetMIDIDeviceBase
{
public:
    using State = RtpMidiState;
    using enum RtpMidiState;

    // Called newest first.
    class Listener
    {
    public:
        virtual ~Listener() = default;

        virtual void syncChanged (RtpMidiDevice&) {} // See SessionInfo.

        virtual void packetLoss (RtpMidiDevice&) {} // and nothing tells what was in the packets

        virtual void sessionReport (RtpMidiDevice&, const Tarv::BString& /*text*/) {}
    };

    State getState() const { return state; }

    SessionProgress getProgress() const;

    struct SessionInfo
    {
        State state = Idle;
        int averageLatency = 0; // in microseconds; 0 for unknown
        int lostSyncs = 0;      // questions for the clock without an answer
        int lostPackets = 0, recoveredPackets = 0;
    };

    SessionInfo getSessionInfo() const;
    uint32_t getInitiatorSsrc() const; // of the side that has begun it

    // Whether the peer has sent it, wherever it came from: the session's number goes to nobody else.
    bool isFromPeer (std::span<const uint8_t> datagram) const;

    // Says goodbye to a peer who has not accepted yet. False when he has, or nobody is invited.
    bool stopInviting();

    // From a socket of the session, and from the peer who is known by that address.
    void receiveDatagram (std::span<const uint8_t> datagram, const Tarv::BNetAddress& source,
                          bool onDataPort);

    // NetMIDIDeviceBase
    bool disconnect (bool byPeer, uint32_t reason, const Tarv::BString& message) override;
    bool sendMIDI (const MIDIMessage& message) override;
    void setDisconnected (bool byPeer, uint32_t reason, const Tarv::BString& message) override;

    bool isConnecting() const override { return state > Idle && state < SessionEstablished; }

    bool isConnected() const override { return state == SessionEstablished; }

    bool isLetIn() const override { return state == WaitingForDataInvitation || state == SessionEstablished; }

    bool isAwaitingAcceptance() const override { return state == InvitationReceived; }

    bool isInviting() const override { return state == InvitationSent || state == DataInvitationSent; }

    bool asksInSilence() const override { return true; }

    bool isSayingGoodbye() const override { return state > SessionEstablished; }

    Tarv::BNetAddress getPeerAddress() const override;
    bool hasWebPage() const override;
    Tarv::BString getWebPageURL() const override;

    const bool incoming; // The peer has begun it.

protected:
    RtpMidiDevice (RtpMidiFactoryBase& ownFamily, bool isIncoming);

    // Every derived destructor calls it, once nothing can be received any more.
    void endSession();

    // Sends at once to one of the peer's ports, from any thread, whatever locks it holds. False when it
    // can't.
    virtual bool sendDatagram (const Tarv::BNetAddress& to, std::span<const uint8_t> bytes,
                               bool onDataPort) = 0;

    // True when it belongs to the session: then the peer is alive.
    virtual bool handleCommand (uint16_t command, std::span<const uint8_t> datagram,
                                const Tarv::BNetAddress& source, bool onDataPort);

    // --- States. True when this call changed it: two threads may want to. Without `from` any state will do.

    using States = std::initializer_list<State>;
    bool moveTo (State next, States from = {});
    void onIncomingConnection() override;

    // Without saying goodbye again.
    void finishDisconnect (bool byPeer, bool evenWhenIdle = false);

    // What was counted begins anew.
    virtual void resetSession();

    // The peer has: his packets are numbered from 0 again, and what he left unfinished doesn't go on.
    void restartReceiving();

    RtpMidiStanding getStanding() const REQUIRES (lock)
    {
        return { state, token, remoteSsrc, 0, remote.getOwnName() };
    }

    // --- Sending

    // To the peer: see getPeerAddress().
    void setPeerAddress (const Tarv::BNetAddress&);
    bool send (const RtpMidiPacket&, bool onDataPort, bool isLogged = true);
    bool sendTo (const Tarv::BNetAddress&, const RtpMidiPacket&, bool onDataPort, bool isLogged = true);
    void sendBye();
    void sendNo (const Tarv::BNetAddress& to, uint32_t invitationToken, bool onDataPort);
    void refuse();      // the peer's latest invitation
    void askForClock(); // Every peer answers.

    // Peers and this computer know a session by its number again. It is chosen once, and stored as soon as a
    // session stands.
    uint32_t ensureLocalSsrc();

    RtpMidiFactoryBase& family() const;

    void askForSign() override { sendClockQuestion(); }

    bool isSilent() const override { return silenceWatch.isSilent(); }

    void onDeleted() override;
    void onAddressesChanging() override;
    const char* findStatusText() const REQUIRES (lock) override;

    SessionTimers timers;
    SessionTimers::Timer resendTimer;
    std::atomic<int64_t> lastReceiveTime{ 0 };

    uint32_t token GUARDED_BY (lock) = 0; // of the invitation
    uint32_t localSsrc GUARDED_BY (lock) = 0;
    uint32_t remoteSsrc GUARDED_BY (lock) = 0;

private:
    Tarv::BString ssrcKey() const; // in the settings; empty where nobody would know it again
    void storeLocalSsrc();

    // States and the end: RtpMidiDevice.cpp
    bool beginReport();
    void forgetPeerProgram() REQUIRES (lock); // Another program may answer at the peer's address by now.
    void onResendTimer();

    // Commands and clocks: RtpMidiDeviceCommands.cpp
    bool isPeerElsewhere (std::span<const uint8_t> datagram) const;
    bool mayMove (std::span<const uint8_t> datagram);
    void peerHeard (const Tarv::BNetAddress& source);
    bool handleBye (const RtpMidiSessionCommand&);
    bool handleClockSync (const RtpMidiClockSync&);
    void sendClockQuestion();
    void onClockTimer();
    void onTimeoutTimer();
    void onFeedbackTimer();
    RtpMidiLiveness checkAlive() const;
    void tellSyncChanged();

    // MIDI: RtpMidiDeviceData.cpp
    void followState() REQUIRES (lock);
    void startEndingsTimer() REQUIRES (sendOrder);
    void onEndingsTimer();
    void playHeldBack (const Tarv::BNetAddress& source, int64_t time);
    bool receiveMidiPacket (const RtpMidiContent&, int64_t time);
    int countGap (const RtpMidiContent&, uint16_t& expected) REQUIRES (lock);
    bool mayMissEnds (const RtpMidiContent&, int gap) const;
    void recover (const RtpMidiContent&, int gap, uint16_t expected, int64_t time);
    void play (std::span<const uint8_t> bytes, int64_t time);
    void reportPacketLoss();

    static constexpr int slowClockInterval = 15000;

    std::atomic<State> state{ Idle };
    bool isReported GUARDED_BY (lock) = false; // as connected
    SessionTimers::Timer timeoutTimer, clockTimer, feedbackTimer, syncNoticeTimer, endingsTimer;

    Tarv::BNetAddress peerAddress GUARDED_BY (lock); // unset before he has answered or asked
    Disconnection pendingEnd GUARDED_BY (lock);      // which the peer was told of
    ClockSync clocks GUARDED_BY (lock);
    int fastSyncRounds GUARDED_BY (lock) = 0;
    int64_t lastClockSyncTime GUARDED_BY (lock) = 0;
    static constexpr int noSequence = -1;
    int lastInSequence GUARDED_BY (lock) = noSequence;
    int lastFeedbackSequence GUARDED_BY (lock) = noSequence;

    // Of the whole session, and those of them that were told before.
    int lostPackets GUARDED_BY (lock) = 0;
    int recoveredPackets GUARDED_BY (lock) = 0;
    int reportedLost GUARDED_BY (lock) = 0;
    int reportedRecovered GUARDED_BY (lock) = 0;

    // While it plays: where MIDI goes.
    struct Line
    {
        Tarv::BNetAddress peer;
        uint32_t ssrc;
        Tarv::BString name; // for the log
    };

    void sendMidiPackets (const Line& to, std::span<const uint8_t> bytes);
    void sendDueEndings (const Line* to) REQUIRES (sendOrder);

    Tarv::Published<Line> line;
    std::atomic<uint16_t> outSequence{ 0 }; // of the next packet

    Mutex sendOrder; // An end that is sent again must not come after the next note.
    RtpMidiEndings endings GUARDED_BY (sendOrder);

    std::atomic<bool> answersClock{ false };    // Some peers only ask.
    std::atomic<int64_t> lastAnsweredTime{ 0 }; // when that question was asked
    SilenceWatch silenceWatch;
    HeldNotes peerNotes;        // on the thread that receives MIDI
    RtpMidiRepeats peerRepeats; // there too
    bool peerRepeatsEnds = false;

    // What he has played from another place, until it is clear that it was he. There too.
    static constexpr size_t mostHeldBack = 100;
    std::vector<std::pair<Tarv::BNetAddress, std::vector<uint8_t>>> heldBack;

    bool isInSysEx = false;
    int64_t lastPlayed = 0; // and this, in the family's time
    std::atomic<bool> hasRestarted{ false };
};

} // namespace Tr
