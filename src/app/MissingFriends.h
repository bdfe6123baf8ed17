#pragma once

#include "foundation/BTimer.h"

// Logs which friends of the program's own protocol haven't been found half a minute after the start.
// Otherwise, the log of a computer behind a firewall looks as calm as that of a good evening.
class MissingFriends : private Tarv::BTimer::Listener
{
public:
    MissingFriends();
    ~MissingFriends() override;

private:
    void onTimer (Tarv::BTimer*) override;

    Tarv::BTimer timer;
};
