#include "foundation/BThread.h"

#include "foundation/ErrorMessageCallback.h"
#include "platform/system.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <system_error>
#include <thread>
#include <utility>
#include <vector>

namespace Tarv
{

using Steady = std::chrono::steady_clock;
using std::chrono::milliseconds;

// One start of the thread. Each has its own stop request, so that a thread that was given up never takes
// a later start for its own. All but the request is guarded by the lock of the state.
struct BThread::Run
{
    std::atomic<bool> stopRequested{ false };
    Steady::time_point stopTime; // of the first request
    bool running = false;        // from start() until run() has returned or the thread was given up
    bool ended = true;           // the thread touches the object no more
    bool woken = false;
};

// What the object shares with its threads, which may outlive it.
struct BThread::State
{
    std::mutex lock; // never held while anything outside of this file is called
    std::condition_variable changed;

    BThread* object = nullptr;    // null once it is deleted
    std::shared_ptr<Run> current; // never null; one that has ended when there is no thread
    int threads = 0;              // that have not ended, those given up included
    std::atomic<int> inRun{ 0 };

    BString name;
    Listener* listener = nullptr;
    int priority = 0;
    int stackSize = 0; // Kept but not passed on: as a limit, the values in use would be too small.
    bool autoDelete = false;

    // Of the calling thread; null when it is none of ours.
    inline static thread_local State* own = nullptr;
    inline static thread_local Run* ownRun = nullptr;
};

BThread::BThread (const BString& threadName) : BThread (nullptr, threadName) {}

BThread::BThread (BThreadRunner* runnerOfThread, const BString& threadName) :
    state (std::make_shared<State>()),
    runner (runnerOfThread)
{
    state->object = this;
    state->name = threadName;
    state->current = std::make_shared<Run>();
}

BThread::~BThread()
{
    BThread::signalStop();
    waitUntilStopped();

    std::unique_lock hold (state->lock);
    state->object = nullptr;
    const bool isLeftBehind = state->threads > (isCurrentThread() ? 1 : 0);
    hold.unlock();
    if (isLeftBehind)
        debugPrintf (2, "BThread '%s' was deleted while its thread runs.", state->name.c_str());
}

void BThread::setName (const BString& newName)
{
    const std::lock_guard hold (state->lock);
    state->name = newName;
}

void BThread::setPriority (int code)
{
    const std::lock_guard hold (state->lock);
    state->priority = code;
}

void BThread::setStackSize (int bytes)
{
    const std::lock_guard hold (state->lock);
    state->stackSize = bytes;
}

void BThread::setListener (Listener* newListener)
{
    const std::lock_guard hold (state->lock);
    state->listener = newListener;
}

void BThread::setAutoDelete (bool shallDeleteItself)
{
    const std::lock_guard hold (state->lock);
    state->autoDelete = shallDeleteItself;
}

bool BThread::start()
{
    const auto shared = state; // The object may have deleted itself before we leave.
    std::unique_lock hold (shared->lock);
    auto old = state->current;
    while (! old->ended)
    {
        if (! old->stopRequested)
            return true;
        if (old.get() == State::ownRun)
            break;
        hold.unlock();
        waitOrGiveUp (old);
        hold.lock();
        old = state->current;
    }

    const auto next = std::make_shared<Run>();
    next->running = true;
    next->ended = false;
    next->woken = old->woken;
    try
    {
        std::thread (&BThread::threadMain, state, next).detach();
    }
    catch (const std::system_error&)
    {
        old->stopRequested = true;
        return false;
    }
    state->current = next;
    ++state->threads;
    return true;
}

void BThread::threadMain (const std::shared_ptr<State>& state, const std::shared_ptr<Run>& run)
{
    State::own = state.get();
    State::ownRun = run.get();

    std::unique_lock hold (state->lock);
    const auto priority = state->priority;
    const auto name = state->name;
    hold.unlock();
    if (priority != 0)
        platform::setThreadPriority (priority);
    platform::setThreadName (name.c_str());
    hold.lock();

    if (state->current == run) // else it was given up before it began
    {
        auto* const object = state->object;
        ++state->inRun;
        hold.unlock();
        if (object->runner != nullptr)
            object->runner->run (object);
        else
            object->run();
        hold.lock();
        --state->inRun;
    }

    run->stopRequested = true;
    run->running = false;
    if (state->current == run && state->listener != nullptr)
    {
        auto* const listener = state->listener;
        auto* const object = state->object;
        hold.unlock();
        listener->threadFinished (object);
        hold.lock();
    }

    run->ended = true;
    --state->threads;
    const auto* const toDelete =
        state->autoDelete && state->threads == 0 ? std::exchange (state->object, nullptr) : nullptr;
    state->changed.notify_all();
    hold.unlock();
    delete toDelete;
}

void BThread::signalStop()
{
    const auto shared = state; // The object may delete itself once the lock is free.
    {
        const std::lock_guard hold (shared->lock);
        if (! shared->current->stopRequested.exchange (true))
            shared->current->stopTime = Steady::now();
        shared->current->woken = true;
    }
    shared->changed.notify_all();
}

void BThread::wake()
{
    const auto shared = state;
    {
        const std::lock_guard hold (shared->lock);
        shared->current->woken = true;
    }
    shared->changed.notify_all();
}

bool BThread::stop()
{
    std::unique_lock hold (state->lock);
    const auto run = state->current;
    if (run->ended)
        return true;
    const bool isLeftAlone = run.get() == State::ownRun || state->autoDelete;
    hold.unlock();

    signalStop();
    return isLeftAlone || waitOrGiveUp (run);
}

bool BThread::waitUntilStopped()
{
    std::unique_lock hold (state->lock);
    const auto run = state->current;
    hold.unlock();
    return waitForEnd (run);
}

bool BThread::waitForEnd (const std::shared_ptr<Run>& run)
{
    if (run.get() == State::ownRun)
        return true;

    const auto shared = state; // The object may go while we wait.
    std::unique_lock hold (shared->lock);
    const auto now = Steady::now();
    auto deadline = run->stopTime + milliseconds (1000);
    if (! run->running) // Only its listener is still at work.
        deadline = now + milliseconds (1000);
    else if (deadline < now)
        deadline = now + milliseconds (100);
    return shared->changed.wait_until (hold, deadline, [&] { return run->ended; });
}

bool BThread::waitOrGiveUp (const std::shared_ptr<Run>& run)
{
    if (waitForEnd (run))
        return true;

    std::unique_lock hold (state->lock);
    if (run->ended)
        return true;
    if (state->current != run)
        return false;

    state->current = std::make_shared<Run>();
    state->current->stopRequested = true;
    auto* const listener = std::exchange (run->running, false) ? state->listener : nullptr;
    hold.unlock();
    if (listener != nullptr)
        listener->threadFinished (this);
    std::this_thread::sleep_for (milliseconds (5));
    return false;
}

bool BThread::stopAndDelete (BThread* thread)
{
    if (thread == nullptr)
        return true;
    if (thread->isCurrentThread())
    {
        thread->signalStop();
        deleteNowOrWhenFinished (thread);
        return true;
    }

    thread->setAutoDelete (false);
    thread->stop();
    std::unique_lock hold (thread->state->lock);
    if (thread->state->threads == 0)
    {
        hold.unlock();
        delete thread;
        return true;
    }

    const auto name = thread->state->name;
    hold.unlock();
    debugPrintf (2, "BThread '%s' does not end. It stays in memory.", name.c_str());
    static std::mutex guard;
    static auto& leftAllocated = *new std::vector<BThread*>; // no leak to those who look for one
    const std::lock_guard holdList (guard);
    leftAllocated.push_back (thread);
    return false;
}

bool BThread::deleteWhenFinished()
{
    const std::lock_guard hold (state->lock);
    if (state->threads > 0)
        state->autoDelete = true;
    return state->threads > 0;
}

void BThread::deleteNowOrWhenFinished (BThread* thread)
{
    if (thread != nullptr && ! thread->deleteWhenFinished())
        delete thread;
}

BString BThread::getName() const
{
    const std::lock_guard hold (state->lock);
    return state->name;
}

bool BThread::isRunning() const
{
    const std::lock_guard hold (state->lock);
    return state->current->running;
}

bool BThread::isInRun() const
{
    return state->inRun > 0;
}

bool BThread::isStopRequested() const
{
    if (isCurrentThread())
        return State::ownRun->stopRequested;
    const std::lock_guard hold (state->lock);
    return state->current->stopRequested;
}

bool BThread::isCurrentThread() const
{
    return State::own == state.get();
}

bool BThread::waitForWake (int timeout)
{
    std::unique_lock hold (state->lock);
    const auto current = state->current;
    auto& run = isCurrentThread() ? *State::ownRun : *current;
    const auto isWoken = [&] { return run.woken; };
    if (timeout < 0)
        state->changed.wait (hold, isWoken);
    else
        state->changed.wait_for (hold, milliseconds (timeout), isWoken);
    return std::exchange (run.woken, false);
}

void BThread::run() {}

} // namespace Tarv
