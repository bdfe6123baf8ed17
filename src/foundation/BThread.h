#pragma once

#include "foundation/BString.h"

#include <memory>

namespace Tarv
{

class BThread;

// Lends its code to a thread without deriving from it.
class BThreadRunner
{
public:
    virtual ~BThreadRunner() = default;

    virtual void run (BThread* thread) = 0;
};

// A thread that starts, is asked to stop and can start again. Derive from it and override run(), or
// give it a runner:
//
//     void run() override
//     {
//         while (! isStopRequested())
//         {
//             doWhatIsThere();
//             waitForWake (1000);
//         }
//     }
//
// A derived class calls stop() in its own destructor, while run() still has its members. An owner that
// can't be sure that the thread ends in time deletes the object with stopAndDelete().
class BThread
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        // On the ending thread. Takes no lock that a caller of stop() may hold. May delete the thread.
        virtual void threadFinished (BThread* thread) = 0;
    };

    explicit BThread (const BString& threadName);
    BThread (BThreadRunner* runnerOfThread, const BString& threadName);
    virtual ~BThread();

    BThread (const BThread&) = delete;
    BThread& operator= (const BThread&) = delete;

    // To be set before start().
    void setName (const BString& newName);
    void setPriority (int code); // 0 default, 1 high, 2 highest, 3 low, 4 idle, any other number normal
    void setStackSize (int bytes);
    void setListener (Listener* newListener);
    void setAutoDelete (bool shallDeleteItself); // The object goes when its thread ends.

    // True when the thread runs now. One that was told to stop is waited for as in stop(), except on
    // that thread itself; one that runs on is left alone.
    bool start();

    // Asks the thread to end and wakes it; returns at once.
    virtual void signalStop();

    // Ends one waitForWake(), the next one if none is under way.
    void wake();

    // Asks the thread to end and waits for it and its listener, up to a second from the first request.
    // False when it still runs then: the object has given it up, but its members must stay. Waits
    // neither on the thread itself nor when the object deletes itself: don't touch it afterwards.
    bool stop();

    // Waits like stop(), without asking.
    bool waitUntilStopped();

    // Three ways to delete an object whose thread may run, for the one who owns it:

    // Stops the thread, then deletes the object. When the thread does not end, this is logged, the
    // object stays allocated for good and the result is false: what its run() uses must stay too.
    // On the thread itself, the object goes when the thread ends.
    static bool stopAndDelete (BThread* thread);

    // Lets the object delete itself when its thread ends. False when no thread is left: the caller
    // deletes it.
    bool deleteWhenFinished();

    // Deletes the object, now or when its thread ends. Doesn't ask the thread to stop and never waits.
    static void deleteNowOrWhenFinished (BThread* thread);

    // For std::unique_ptr<SomeThread, BThread::Deleter>.
    struct Deleter
    {
        void operator() (BThread* thread) const { stopAndDelete (thread); }
    };

    BString getName() const;
    bool isRunning() const;       // from start() until run() has returned or the thread was given up
    bool isInRun() const;         // inside run(), also after the thread was given up
    bool isStopRequested() const; // since the last start; true too once run() has returned
    bool isCurrentThread() const; // asked by a thread of this object

    // For run(): waits for wake(), up to so many milliseconds, or for ever when negative. True when woken.
    bool waitForWake (int timeout);

protected:
    virtual void run();

private:
    struct Run;
    struct State;

    static void threadMain (const std::shared_ptr<State>& state, const std::shared_ptr<Run>& run);
    bool waitForEnd (const std::shared_ptr<Run>& run);
    bool waitOrGiveUp (const std::shared_ptr<Run>& run);

    const std::shared_ptr<State> state; // shared with the threads, which may outlive the object
    BThreadRunner* const runner;
};

} // namespace Tarv
