#include "gui/toolkit/widgets/PressClock.h"

#include <gtest/gtest.h>

namespace
{

constexpr int64_t noon = 1'700'000'000'000, day = 24 * 3600 * 1000, counterRound = 1LL << 32;

struct Press
{
    int64_t timeOfDisplay; // from noon, as all of these
    double now;
    double delay;
};

} // namespace

TEST (PressClock, measuresPressesByTheSoonestOfThem)
{
    const std::vector<Press> cases[] = {
        // As it should be: the second press had to wait.
        { { 1000, 1000, 0 }, { 2000, 2700, 700 }, { 3000, 3000, 0 } },
        // The first press had to wait, which nobody knows until the second.
        { { 1000, 1700, 0 }, { 2000, 2000, 0 }, { 3000, 3700, 700 } },
        // Before the first press the computer's clock was set: by 8 seconds or 3 years forward, and by 5
        // seconds back.
        { { -8000, 1000, 0 }, { -7000, 2700, 700 } },
        { { -1100 * day, 1000, 0 }, { -1100 * day + 1000, 2700, 700 } },
        { { 6000, 1000, 0 }, { 7000, 2700, 700 } },
        // The display's counter of milliseconds begins anew.
        { { 1000, 1000, 0 }, { 2000 - counterRound, 2000, 0 }, { 3000 - counterRound, 3700, 700 } },
        // The display belongs to a computer that has slept for an hour, and its counter with it.
        { { 1000, 1000, 0 }, { 2000, 3602000, 0 }, { 3000, 3603700, 700 }, { 4000, 3604000, 0 } },
        // Somebody reports presses ahead of their time, and tells nothing of the display by that.
        { { 31000, 1000, -30000 }, { 2000, 2000, 0 }, { 33000, 3000, -30000 }, { 4000, 4700, 700 } },
    };
    for (const auto& presses : cases)
    {
        PressClock clock;
        clock.begin (noon, 500);
        clock.begin (noon + day, 600);
        for (const auto& press : presses)
            EXPECT_EQ (clock.delayOf (noon + press.timeOfDisplay, 500 + press.now), press.delay)
                << "case " << &presses - cases << ", press " << &press - presses.data();
    }
}
