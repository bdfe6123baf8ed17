#include "foundation/BThread.h"

#include "support/LogCapture.h"

#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <gmock/gmock.h>
#include <thread>

using namespace Tarv;
using testing::ElementsAre;
using namespace std::chrono_literals;

namespace
{
class TestThread : public BThread
{
public:
    explicit TestThread (std::function<void (TestThread&)> threadBody) :
        BThread ("test thread"),
        body (std::move (threadBody))
    {
    }

    ~TestThread() override
    {
        stop();
        ++deleted;
    }

    inline static std::atomic<int> deleted{ 0 };

private:
    void run() override { body (*this); }

    const std::function<void (TestThread&)> body;
};

class CountingListener : public BThread::Listener
{
public:
    void threadFinished (BThread*) override { ++finished; }

    std::atomic<int> finished{ 0 };
};

void untilStopped (TestThread& thread)
{
    while (! thread.isStopRequested())
        thread.waitForWake (-1);
}

void waitFor (const std::function<bool()>& condition)
{
    while (! condition())
        std::this_thread::sleep_for (1ms);
}
} // namespace

TEST (BThread, EndsOnceHoweverShortItRuns)
{
    const std::function<void (TestThread&)> bodies[] = { [] (TestThread&) {}, untilStopped,
                                                         [] (TestThread& thread)
                                                         {
                                                             EXPECT_TRUE (thread.isCurrentThread());
                                                             EXPECT_TRUE (thread.stop())
                                                                 << "doesn't wait for itself";
                                                             EXPECT_TRUE (thread.isStopRequested());
                                                         } };
    for (const auto& body : bodies)
        for (int i = 0; i < 150; ++i)
        {
            CountingListener listener; // goes right after the thread
            {
                TestThread thread (body);
                thread.setListener (&listener);
                EXPECT_TRUE (thread.stop()) << "never started";
                EXPECT_TRUE (thread.start());
                if (i % 3 == 0)
                    std::this_thread::yield();
                if (i % 3 == 1)
                {
                    EXPECT_TRUE (thread.stop());
                }
                EXPECT_FALSE (thread.isCurrentThread());
            }
            EXPECT_EQ (listener.finished, 1);
        }
}

TEST (BThread, EveryStartAfterAStopIsARunOfItsOwn)
{
    std::atomic<int> runs{ 0 }, inside{ 0 };
    TestThread thread (
        [&] (TestThread& self)
        {
            EXPECT_EQ (++inside, 1);
            ++runs;
            untilStopped (self);
            --inside;
        });
    for (int i = 1; i <= 200; ++i)
    {
        EXPECT_TRUE (thread.start());
        EXPECT_TRUE (thread.start()) << "it runs already";
        waitFor ([&] { return runs == i; });
        thread.signalStop();
    }
    EXPECT_TRUE (thread.stop());
    EXPECT_EQ (runs, 200);
    EXPECT_FALSE (thread.isRunning());
}

TEST (BThread, RemembersOneWake)
{
    std::vector<bool> woken;
    std::promise<void> go;
    TestThread thread (
        [&] (TestThread& self)
        {
            go.get_future().wait();
            for (const int timeout : { -1, 1 })
                woken.push_back (self.waitForWake (timeout));
        });
    thread.start();
    thread.wake();
    thread.wake();
    go.set_value();
    waitFor ([&] { return ! thread.isRunning(); });
    thread.stop();
    EXPECT_THAT (woken, ElementsAre (true, false));
}

TEST (BThread, GivesUpAThreadThatDoesNotEnd)
{
    LogCapture log;
    CountingListener listener;
    std::promise<void> end;
    const auto mayEnd = end.get_future().share();
    std::atomic<int> begun{ 0 };
    std::atomic<bool> oldOneIsToldToStop{ false };
    auto* const thread = new TestThread (
        [&] (TestThread& self)
        {
            if (++begun == 1)
            {
                mayEnd.wait();
                oldOneIsToldToStop = self.isStopRequested();
            }
            else
                untilStopped (self);
        });
    thread->setListener (&listener);
    thread->start();
    waitFor ([&] { return begun == 1; });

    const auto timed = [&] (bool (BThread::*wait)(), bool expected)
    {
        const auto start = std::chrono::steady_clock::now();
        EXPECT_EQ ((thread->*wait)(), expected);
        return std::chrono::steady_clock::now() - start;
    };
    thread->signalStop();
    EXPECT_GT (timed (&BThread::waitUntilStopped, false), 900ms);
    EXPECT_LT (timed (&BThread::waitUntilStopped, false), 800ms) << "a late wait is a short one";
    EXPECT_EQ (listener.finished, 0);
    timed (&BThread::stop, false);
    timed (&BThread::stop, true);
    EXPECT_EQ (listener.finished, 1);

    EXPECT_TRUE (thread->start());
    waitFor ([&] { return begun == 2; });
    EXPECT_FALSE (thread->isStopRequested());
    EXPECT_FALSE (BThread::stopAndDelete (thread)) << "the first thread still uses it";
    EXPECT_EQ (listener.finished, 2);
    EXPECT_THAT (log.take(), ElementsAre ("1 BThread 'test thread' does not end. It stays in memory."));

    end.set_value();
    waitFor ([&] { return ! thread->isInRun(); });
    EXPECT_TRUE (oldOneIsToldToStop);
    EXPECT_EQ (listener.finished, 2);
}

TEST (BThread, IsDeletedOnceHoweverItEnds)
{
    const std::function<void (BThread*)> owners[] = {
        [] (BThread* thread) { BThread::stopAndDelete (thread); },
        [] (BThread* thread) { BThread::deleteNowOrWhenFinished (thread); },
        [] (BThread* thread) { std::unique_ptr<BThread, BThread::Deleter> owner (thread); },
    };
    TestThread::deleted = 0;
    int made = 0;
    for (const auto& owner : owners)
        for (int i = 0; i < 100; ++i, ++made)
        {
            auto* const thread = new TestThread ([] (TestThread&) {});
            thread->start();
            if (i % 2 == 0)
                std::this_thread::yield();
            owner (thread);
        }

    for (; made < 400; ++made)
    {
        auto* const thread = new TestThread ([] (TestThread& self) { BThread::stopAndDelete (&self); });
        thread->start(); // the last that this thread knows of it
    }

    // It may be gone before stop() returns.
    for (; made < 500; ++made)
    {
        auto* const selfOwned = new TestThread (
            [] (TestThread& self)
            {
                while (! self.isStopRequested())
                    self.isRunning();
            });
        selfOwned->setAutoDelete (true);
        selfOwned->start();
        selfOwned->stop();
    }
    waitFor ([&] { return TestThread::deleted == made; });
}

TEST (BThread, RunsTheCodeOfOthers)
{
    struct Runner : BThreadRunner
    {
        void run (BThread* thread) override { ranOn = thread->isCurrentThread() ? thread : nullptr; }

        BThread* ranOn = nullptr;
    } runner;

    BThread thread (&runner, "runner");
    thread.start();
    EXPECT_TRUE (thread.stop());
    EXPECT_EQ (runner.ranOn, &thread);
}
