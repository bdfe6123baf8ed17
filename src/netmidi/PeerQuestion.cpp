#include "netmidi/PeerQuestion.h"

#include "platform/lock.h"

namespace Tr
{

Newcomer PeerQuestion::judge (int64_t now, int64_t answers, bool isSure, const std::function<void()>& ask,
                              const Tarv::BNetAddress& place)
{
    auto judged = Newcomer::isUnclear;
    if (isToAsk (now, answers, isSure, place, judged))
        ask();
    return judged;
}

bool PeerQuestion::isNew (int64_t now)
{
    const Lock hold (lock);
    return isOpen && now - claimedSince < 3000;
}

// Answers are counted, since on a cable they come in the same millisecond.
bool PeerQuestion::isToAsk (int64_t now, int64_t answers, bool isSure, const Tarv::BNetAddress& place,
                            Newcomer& judged)
{
    constexpr int64_t answerHolds = 1500, slowestCaller = 5000, repeatInterval = 400;
    const int64_t longestSilence = isSure ? 1000 : 12000;

    const Lock hold (lock);
    if (! isOpen || now - lastClaimed > slowestCaller)
        claimedSince = now;
    lastClaimed = now;

    // Some call only every few seconds, and hear then that there was an answer meanwhile. Who is sure may be
    // the peer himself, who has gone since.
    const bool isHeard = answers != answersBefore;
    const bool isOver = hasAnswered ? now - answered > answerHolds
                                    : isHeard && now - lastAsked > (isSure ? answerHolds : slowestCaller);
    if (! isOpen || isOver || ! (place == placeAsked))
    {
        isOpen = true;
        hasAnswered = false;
        firstAsked = lastAsked = now;
        answersBefore = answers;
        placeAsked = place;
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
