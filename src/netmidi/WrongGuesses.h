#pragma once

#include "foundation/net/BNetAddress.h"
#include "platform/lock.h"

#include <cstdint>
#include <vector>

namespace Tr
{

// After a wrong password a computer has to wait for a second, however many sessions it has: what it says
// meanwhile counts as wrong. Any thread may call it.
class WrongGuesses
{
public:
    // Whether the password that somebody at this address gave lets him in. Times are in milliseconds.
    bool accept (const Tarv::BNetAddress& from, bool isRight, int64_t now);

private:
    struct Guess
    {
        Tarv::BNetAddress from;
        int64_t time;
    };

    Mutex lock;
    std::vector<Guess> latest GUARDED_BY (lock);
};

} // namespace Tr
