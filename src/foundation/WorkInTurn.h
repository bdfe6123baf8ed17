#pragma once

#include "platform/lock.h"

#include <deque>
#include <functional>
#include <thread>

namespace Tarv
{

// Runs pieces of work one after the other, in the order in which threads bring them. While one thread works,
// the others leave their work to it and continue, or wait. So the work needs no lock, and may bring more
// work.
class WorkInTurn
{
public:
    using Work = std::function<void()>;

    // The work is done when this returns, unless other work of this object is under way. Then the thread that
    // is at work does it later. That can be the calling thread itself.
    void run (Work work);

    // For work that checks everything anew. It is queued only once, however often it is requested. If
    // something changes during the work, request it again: it then runs once more. Use only one such function
    // for each object.
    void repeat (Work work);

    // Runs the work on this thread and returns when it is done. If other work is under way, waits for its
    // turn. Inside other work of this object, runs it at once. The current work must not need the caller, or
    // a lock that the caller holds.
    void runAndWait (const Work& work);

    // Whether a thread is at work now.
    bool isBusy() const;

private:
    struct Piece
    {
        Work work;              // empty: it is the turn of `waiter`
        std::thread::id waiter; // a thread that waits for its turn, to do its own work
        bool isRepeated = false;
    };

    void add (Piece piece);
    void workThrough (Lock& hold) UNCHECKED;

    mutable Mutex lock; // not held during work
    Condition turnGiven;
    std::deque<Piece> waiting GUARDED_BY (lock);
    std::thread::id worker GUARDED_BY (lock); // the default value stands for none
    bool repeatWaits GUARDED_BY (lock) = false;
};

} // namespace Tarv
