#pragma once

#include "foundation/BString.h"
#include "foundation/BTimer.h"
#include "platform/lock.h"
#include "qtmnp/discovery/NetMidiDirectoryListener.h"
#include "qtmnp/hub/ConnectionListing.h"
#include "qtmnp/session/TCP_MIDI_Client.h"
#include "qtmnp/wire/NetMidiIdentity.h"

#include <atomic>

namespace Tr
{

class NetMidiManagerImpl;

// A connection that the user wants to the server of a peer. It finds the server in the
// directory and connects again whenever the session was lost, until either side ends it for good.
//
// To be made with TCP_MIDI_Transceiver::make. The manager keeps it until its end.
class NetMidiClient : public TCP_MIDI_Client, public NetMidiDirectoryListener, private Tarv::BTimer::Listener
{
public:
    explicit NetMidiClient (NetMidiManagerImpl& owner);

    // Where it is to connect.
    struct Target
    {
        NetMidiIdentity identity; // Without a peer there is none.
        bool pending = false;     // Wanted, but not connected: it is tried again.
    };

    Target getTarget() const;
    void setTarget (const PeerKey&);

    // Takes what the directory knows about the target now.
    void refreshTargetIdentity();

    // One attempt, now or, deferred, on the timer's thread. True when the connection is there, on its way or
    // pending.
    bool connectTo (const PeerKey&, bool deferred);

    // The next attempt, if it is pending. One that is due earlier stays.
    void startPendingTimer (int delay);

    // The user himself wants to connect to who answers there: that is his peer from now on.
    void vouch();

    // One session of a double connection has ended, from whichever side it came. Unless the other one stands
    // in a second, the peer is called.
    void lookAgain();
    bool isToLookAgain() const { return looksAgain; }

    SessionState getSessionState() const;
    bool isBusy() const; // connecting or connected
    ConnectionFacts::Client getFacts() const;

    // Fails: only connectTo knows where to.
    qResult connect (const NetMidiIdentity&, const Tarv::BNetAddress&) override;

    void sendPassword (const Tarv::BString&) override;
    void onError (const Tarv::BString& reason) override;
    void destroy() override;
    void onDirectoryChanged() override;

protected:
    qResult execute() override;
    void onStateChanged() override;
    bool lookForPeer (double silentSince) override;
    void onSessionEstablished() override;
    void onDisconnected (const NetMidiIdentity&, const Tarv::BString& reason) override;
    void onPasswordRequested() override;
    void onPasswordIncorrect() override;
    qResult createPorts (const NetMidiIdentity&, uint8_t commonCapabilities,
                         std::shared_ptr<MIDI_Port>& port) override;

private:
    void onTimer (Tarv::BTimer*) override;
    void startTimer (int delay);
    int retryDelay() const;
    void setPending (bool wanted);

    // One attempt, in its steps. A failed one is repeated after the delay.
    bool attempt (int retryDelay);
    bool findAndConnect (int retryDelay);
    bool connectTo (const NetMidiIdentity& server, int retryDelay);

    void askForPassword (bool previousWasWrong);

    Tarv::BString tag() const { return "BNetMIDI" + logTag; }

    NetMidiManagerImpl& manager;
    std::atomic<bool> isAttempting{ false };
    std::atomic<bool> isClosing{ false };
    std::atomic<bool> wasMissing{ false }; // in the directory, at its last change
    bool isFoundElsewhere = false;         // Of the session's thread: it ends, and the next begins at once.

    // Two computers that connect to each other at once may both give up their own connection for that of the
    // other. Each hears of it soon, or late.
    std::atomic<bool> looksAgain{ false };

    // The last attempt ended because another computer answers in his place, and none was better since.
    std::atomic<bool> metSomebodyElse{ false };

    mutable Mutex targetLock; // Nothing is called while it is held.
    Target target GUARDED_BY (targetLock);
    // Kept for the next time once the server took it.
    Tarv::BString submittedPassword GUARDED_BY (targetLock);
    int64_t nextAttempt GUARDED_BY (targetLock) = 0;

    Tarv::BTimer retryTimer;
};

} // namespace Tr
