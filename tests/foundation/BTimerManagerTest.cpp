#include "foundation/BTimerManager.h"

#include "foundation/AutoDelete.h"

#include <atomic>
#include <chrono>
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
    Listener quick, slow;
    slow.isBlocking = true;
    BTimer ticking (&quick, 1, true, "ticking"), idle (&quick, 1, true, "idle");
    BTimer lasting ("downloads", &slow, 1, true, "lasting"),
        waiting ("downloads", &quick, 10'000, true, "waiting");
    (new BTimer (&quick, 10'000, false, "one-off", true))->start();
    for (auto* timer : { &ticking, &lasting, &waiting })
        timer->start();
    while (slow.calls == 0 || quick.calls == 0)
        std::this_thread::yield();

    std::thread other (
        [&]
        {
            while (BTimerManager::exists ("downloads"))
                std::this_thread::yield();
            std::this_thread::sleep_for (std::chrono::milliseconds (20));
            slow.isBlocking = false;
        });
    AutoDelete::deleteAll();
    EXPECT_EQ (slow.ended, 1) << "The end waits for a call that takes long.";
    other.join();
    EXPECT_FALSE (BTimerManager::exists ({}));
    EXPECT_FALSE (BTimerManager::exists ("downloads"));
    EXPECT_FALSE (ticking.isRunning());

    // Objects that outlive the managers may still use their timers.
    const int calls = quick.calls;
    ticking.start();
    idle.start();
    BTimer ("new manager", &quick, 0, false, "too late").start();
    EXPECT_FALSE (ticking.isRunning());

    EXPECT_EQ (quick.calls, calls);
    EXPECT_FALSE (BTimerManager::exists ("new manager"));
}
