#pragma once

#include <atomic>
#include <optional>

// Decides when a session asks its peer for a sign of life, and when it gives the peer up. Times are seconds
// of any clock. The session's own thread uses it; packetSent, lastReceive and askNow are for all threads.
class Heartbeat
{
public:
    // A peer that is silent for so long is gone.
    static constexpr double longestSilence = 13;

    enum class Action
    {
        none,
        ping,
        endNotes, // and ping: the last one got no answer in 2 seconds.
        giveUp
    };

    Action check (double now);

    // The peer may be gone already: the next check asks, and 3 seconds of silence after it are enough. Any
    // thread.
    void askNow() { isAsked.store (true); }

    // Whether nothing was sent for so long that the peer should get a packet without meaning.
    bool isKeepAliveDue (double now) const { return now >= nextKeepAlive.load(); }

    void packetReceived (double now) { received.store (now); }

    void packetSent (double now) { nextKeepAlive.store (now + 5); }

    // Of the last packet; none when nothing came yet.
    std::optional<double> lastReceive() const;

    static constexpr int maxFailedPings = 5;

    int countFailedPings() const { return failedPings; }

private:
    static constexpr double never = -1e9;

    std::atomic<double> received{ never };
    std::atomic<double> nextKeepAlive{ never };
    double lastPing = never;
    int failedPings = 0;
    std::atomic<bool> isAsked{ false };
    std::optional<double> firstAnswerDue; // since askNow
};
