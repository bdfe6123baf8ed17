#pragma once

#include "foundation/net/BNetAddress.h"
#include "platform/lock.h"

#include <cstdint>
#include <functional>
#include <optional>

namespace Tr
{

// Who somebody is who says that he is the peer of a session that stands already.
enum class Newcomer
{
    isUnclear, // Look again when he repeats himself.
    isAnother, // The peer has answered: this one only says the same of himself.
    takesOver  // The peer is silent: he has come back in another way.
};

// Each session has one. Its peer is asked for a sign of life as soon as somebody claims his place, and keeps
// it with the first answer that comes. Any thread may call it, for several newcomers.
//
// Who only says that he is the peer waits until the peer has been silent for 12 seconds, when sessions end by
// themselves anyway. Who is sure waits for one.
class PeerQuestion
{
public:
    // `answers` counts what shows that the peer is at the place with which his session runs, and `ask` has
    // him show it. What he said at the last place is no answer at the next. Times are in milliseconds.
    Newcomer judge (int64_t now, int64_t answers, bool isSure, const std::function<void()>& ask,
                    const Tarv::BNetAddress& place = {});

    // The place has been claimed for less than 3 seconds. A peer who calls by all his addresses in turn has
    // come to the one that is known by then.
    bool isNew (int64_t now);

private:
    Mutex lock; // Nothing is called while it is held.
    bool isOpen GUARDED_BY (lock) = false;
    int64_t claimedSince GUARDED_BY (lock) = 0;
    int64_t lastClaimed GUARDED_BY (lock) = 0;
    int64_t firstAsked GUARDED_BY (lock) = 0;
    int64_t lastAsked GUARDED_BY (lock) = 0;
    std::optional<int64_t> answered GUARDED_BY (lock);
    int64_t answersBefore GUARDED_BY (lock) = 0;
    Tarv::BNetAddress placeAsked GUARDED_BY (lock);
};

} // namespace Tr
