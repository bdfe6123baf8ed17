#pragma once

#include "midi/ports/HeldNotes.h"
#include "netmidi/Heartbeat.h"
#include "platform/lock.h"
#include "transports/common/SessionTimers.h"

#include <atomic>
#include <cstdint>
#include <functional>

namespace Tr
{

// Has the peer of a session asked for a sign of life while either side plays. What he has left on ends once
// he has been silent for 5 seconds, as after a pulled cable; the session itself waits for him much longer.
// When he is heard again, the ports catch up: so he is asked on until then. While nobody plays and he is not
// missed, nothing happens here.
class SilenceWatch
{
public:
    struct Session
    {
        std::function<void()> ask; // Has the peer send a packet.
        std::function<void()> endNotes, catchUp;

        // What he was to end meanwhile. It may come later than `catchUp`, which holds back what he plays.
        std::function<void()> endLostNotes = [] {};

        // False as long as nobody knows whether he does: then his silence means nothing.
        std::function<bool()> answers = [] { return true; };
    };

    SilenceWatch (SessionTimers& timers, Session session);

    // Before anything is done with a packet of the peer.
    void received();

    // What was missing comes now.
    void recovered();

    // One whole message of the peer.
    void played (const uint8_t* message, int length);

    // One to him.
    void sent();

    // Another session begins, or somebody else has ended what he had on.
    void clear();

    // See Heartbeat. Any thread.
    bool isSilent() const { return session.answers() && heartbeat.isSilent (now()); }

    // He has been silent for so long that what he had on has ended. What is sent to a computer that has gone,
    // the system keeps for seconds, and with it what others are to get over the same socket. So he only gets
    // questions.
    bool hasGone() const { return session.answers() && heartbeat.hasGone (now()); }

private:
    double now() const { return static_cast<double> (timers.now()) / 1000; }

    void startWatching() REQUIRES (lock);
    void look();

    SessionTimers& timers;
    const Session session;
    Heartbeat heartbeat{ 0.5 };
    std::atomic<bool> isWatching{ false };
    std::atomic<bool> wasSilent{ false }; // before anybody knew whether he answers
    std::atomic<int> unheard{ 0 };        // questions since his last packet
    std::atomic<double> silenceEnd{ -1e9 };

    Mutex lock; // Only the timer is started and stopped with it held.
    HeldNotes notes GUARDED_BY (lock);
    static constexpr int mostQuestions = 10; // in a session, to a peer who is there and has answered none
    int questionsLeft GUARDED_BY (lock) = mostQuestions;
    SessionTimers::Timer timer;
};

} // namespace Tr
