#pragma once

#include <atomic>
#include <cstdint>

namespace Tr
{

// Somebody elsewhere says that he is the peer of a running session, who has been silent for a while. So the
// peer is asked whether he is still there, and keeps the session while he has time to answer. Any thread may
// call it.
class PeerSilence
{
public:
    // `ask` sends the question: at once, and again while there is no answer. Times are in milliseconds.
    template <typename Ask>
    bool isOpen (int64_t now, int64_t lastHeard, Ask&& ask)
    {
        constexpr int64_t longestAnswer = 2500, repeatInterval = 500;
        if (first <= lastHeard)
            first = now;
        if (now - first > longestAnswer)
            return false;
        if (now - latest >= repeatInterval)
        {
            latest = now;
            ask();
        }
        return true;
    }

private:
    std::atomic<int64_t> first{ 0 }, latest{ 0 };
};

} // namespace Tr
