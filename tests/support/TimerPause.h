#pragma once

#include "foundation/BTimer.h"

#include <latch>

// While this object lives, no timer of this timer manager calls its listener. So changes that the test makes
// meanwhile are reported together afterwards, even on a slow computer.
class TimerPause : private Tarv::BTimer::Listener
{
public:
    explicit TimerPause (const char* managerName = "") : timer (managerName, this, 0, false, "TimerPause")
    {
        timer.start();
        begun.wait();
    }

    ~TimerPause() override { ended.count_down(); }

private:
    void onTimer (Tarv::BTimer*) override
    {
        begun.count_down();
        ended.wait();
    }

    std::latch begun{ 1 }, ended{ 1 };
    Tarv::BTimer timer;
};
