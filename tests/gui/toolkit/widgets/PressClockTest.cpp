#include "gui/toolkit/widgets/PressClock.h"

#include <gtest/gtest.h>

namespace
{

constexpr int64_t noon = 1'700'000'000'000, day = 24 * 3600 * 1000, counterRound = 1LL << 32;

struct Press
{
    // All times are in ms. `timeOfDisplay` and `now` begin at noon.
    int64_t timeOfDisplay;
    double now;
    double delay;
};

} // namespace

TEST (PressClock, measuresPressesByTheSoonestOfThem)
{
    const std::vector<Press> cases[] = {
        // Both clocks agree. The second press had to wait.
        { { 1000, 1000, 0 }, { 2000, 2700, 700 }, { 3000, 3000, 0 } },
        // The first press had to wait, which can't be known before the second one.
        { { 1000, 1700, 0 }, { 2000, 2000, 0 }, { 3000, 3700, 700 } },
        // The computer's clock was set before the first press: forward by 8 seconds or 3 years, or back by 5
        // seconds.
        { { -8000, 1000, 0 }, { -7000, 2700, 700 } },
        { { -1100 * day, 1000, 0 }, { -1100 * day + 1000, 2700, 700 } },
        { { 6000, 1000, 0 }, { 7000, 2700, 700 } },
        // The display's counter of milliseconds has 32 bits, and begins at 0 again.
        { { 1000, 1000, 0 }, { 2000 - counterRound, 2000, 0 }, { 3000 - counterRound, 3700, 700 } },
        // The display belongs to another computer, which has slept for an hour. Its counter has stood still
        // meanwhile.
        { { 1000, 1000, 0 }, { 2000, 3602000, 0 }, { 3000, 3603700, 700 }, { 4000, 3604000, 0 } },
        // A program reports presses ahead of their time. They tell nothing about the clock of the display.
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
