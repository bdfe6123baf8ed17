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

// Work that another thread does until the test lets it go on.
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

    // Returns when that thread has done all that was left to it.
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
            ++state; // A change after the look: the turn under way doesn't count for it.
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
    int count = 0, repeated = 0; // without a lock: the thread sanitizer looks on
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
