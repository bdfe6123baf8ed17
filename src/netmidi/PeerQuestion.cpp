#include "netmidi/PeerQuestion.h"

#include "platform/lock.h"

namespace Tr
{

Newcomer PeerQuestion::judge (int64_t now, int64_t packetsReceived, const std::function<void()>& ask)
{
    auto judged = Newcomer::isUnclear;
    if (isToAsk (now, packetsReceived, judged))
        ask();
    return judged;
}

bool PeerQuestion::isNew (int64_t now)
{
    const Lock hold (lock);
    return isOpen && now - firstAsked < 3000;
}

// Packets are counted, since on a cable the answer comes in the same millisecond.
bool PeerQuestion::isToAsk (int64_t now, int64_t packetsReceived, Newcomer& judged)
{
    constexpr int64_t answerHolds = 5000, longestSilence = 1000, repeatInterval = 400;

    const Lock hold (lock);
    const bool isHeard = packetsReceived != packetsBefore;
    const auto lastNews = hasAnswered ? answered : lastAsked;
    if (! isOpen || ((hasAnswered || isHeard) && now - lastNews > answerHolds))
    {
        isOpen = true;
        hasAnswered = false;
        firstAsked = lastAsked = now;
        packetsBefore = packetsReceived;
        return true;
    }
    if (! hasAnswered && isHeard)
    {
        hasAnswered = true;
        answered = now;
    }
    if (hasAnswered)
    {
        judged = Newcomer::isAnother;
        return false;
    }
    if (now - firstAsked >= longestSilence && lastAsked != firstAsked)
    {
        judged = Newcomer::takesOver;
        return false;
    }
    if (now - lastAsked < repeatInterval)
        return false;
    lastAsked = now;
    return true;
}

} // namespace Tr
