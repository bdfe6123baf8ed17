#include "foundation/WorkInTurn.h"

#include <atomic>
#include <functional>
#include <future>
#include <gmock/gmock.h>
#include <string>
#include <thread>
#include <vector>

using namespace Tarv;

namespace
{

// Work on another thread that lasts until the test ends it.
class Blocked
{
public:
    explicit Blocked (WorkInTurn& turn) :
        thread (
            [this, &turn]
            {
                turn.run (
                    [this]
                    {
                        started.set_value();
                        released.get_future().wait();
                    });
            })
    {
        started.get_future().wait();
    }

    // Lets the work end. Returns when the thread has also done all work that was left to it.
    void finish()
    {
        released.set_value();
        thread.join();
    }

private:
    std::promise<void> started, released;
    std::thread thread;
};

} // namespace

TEST (WorkInTurn, RepeatedWorkMissesNoChange)
{
    WorkInTurn turn;
    int state = 0, seen = 0, looks = 0;
    std::function<void()> look = [&]
    {
        ++looks;
        seen = state;
        if (state < 3)
        {
            ++state; // Changes after the look, so the current run doesn't cover this change.
            turn.repeat (look);
            turn.repeat (look);
        }
    };
    turn.repeat (look);
    EXPECT_EQ (seen, 3);
    EXPECT_EQ (looks, 4);

    Blocked other (turn);
    for (state = 4; state < 10; ++state)
        turn.repeat (look);
    EXPECT_EQ (looks, 4);
    other.finish();
    EXPECT_EQ (seen, 10);
    EXPECT_EQ (looks, 5);
}

TEST (WorkInTurn, KeepsTheOrderAndWaitsWhereAsked)
{
    WorkInTurn turn;
    std::string done;
    Blocked other (turn);
    turn.run ([&] { done += 'a'; });
    EXPECT_EQ (done, "");

    std::thread::id workedOn;
    std::thread waiter (
        [&]
        {
            turn.runAndWait (
                [&]
                {
                    workedOn = std::this_thread::get_id();
                    turn.run ([&] { done += 'd'; });
                    turn.runAndWait ([&] { done += 'b'; });
                    done += 'c';
                });
            done += 'e';
        });
    const auto waiterId = waiter.get_id();
    other.finish();
    waiter.join();
    EXPECT_EQ (done, "abcde");
    EXPECT_EQ (workedOn, waiterId);
}

TEST (WorkInTurn, NeverDoesTwoThingsAtOnce)
{
    WorkInTurn turn;
    int count = 0, repeated = 0; // without a lock, so that the thread sanitizer would find two runs at once
    std::atomic<int> asked{ 0 };
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back (
            [&]
            {
                for (int n = 0; n < 2000; ++n)
                {
                    turn.run ([&] { ++count; });
                    ++asked;
                    turn.repeat ([&] { repeated = asked; });
                    turn.runAndWait ([&] { ++count; });
                }
            });
    for (auto& thread : threads)
        thread.join();
    EXPECT_EQ (count, 4 * 2000 * 2);
    EXPECT_EQ (repeated, 4 * 2000);
}
