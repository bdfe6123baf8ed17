#include "foundation/BTimerManager.h"

#include "foundation/AutoDelete.h"

#include <atomic>
#include <gmock/gmock.h>
#include <thread>

using namespace Tarv;

namespace
{
struct Listener : BTimer::Listener
{
    void onTimer (BTimer*) override
    {
        ++calls;
        while (isBlocking)
            std::this_thread::yield();
        ++ended;
    }

    std::atomic<int> calls{ 0 }, ended{ 0 };
    std::atomic<bool> isBlocking{ false };
};
} // namespace

TEST (BTimerManager, EndsWithTheProgram)
{
    Listener quick, stuck;
    stuck.isBlocking = true;
    BTimer ticking (&quick, 1, true, "ticking"), idle (&quick, 1, true, "idle");
    BTimer hanging ("downloads", &stuck, 1, true, "hanging"),
        waiting ("downloads", &quick, 10'000, true, "waiting");
    (new BTimer (&quick, 10'000, false, "one-off", true))->start();
    for (auto* timer : { &ticking, &hanging, &waiting })
        timer->start();
    while (stuck.calls == 0 || quick.calls == 0)
        std::this_thread::yield();

    AutoDelete::deleteAll();
    EXPECT_FALSE (BTimerManager::exists ({}));
    EXPECT_FALSE (BTimerManager::exists ("downloads"));
    EXPECT_FALSE (ticking.isRunning());

    // What outlives the managers may go on using its timers.
    const int calls = quick.calls;
    ticking.start();
    idle.start();
    BTimer ("new manager", &quick, 0, false, "too late").start();
    EXPECT_FALSE (ticking.isRunning());

    stuck.isBlocking = false;
    while (stuck.ended == 0)
        std::this_thread::yield();
    EXPECT_EQ (quick.calls, calls);
    EXPECT_FALSE (BTimerManager::exists ("new manager"));
}
