#pragma once

#include "platform/lock.h"

#include <deque>
#include <functional>
#include <thread>

namespace Tarv
{

// Does work piece by piece, in the order in which threads bring it: while one of them is at it, the others
// leave theirs and go on, or wait. So the work needs no lock, and may bring more of its kind.
class WorkInTurn
{
public:
    using Work = std::function<void()>;

    // Done when this returns, unless another thread, or this one further up, is at work: then that one does
    // it.
    void run (Work work);

    // For work that looks at everything anew. It waits only once, however often it is asked for, and what
    // changes while it is being done brings it another turn. One object has one kind of it.
    void repeat (Work work);

    // Done when this returns, on this thread: in its turn, or at once inside other work of this object. What
    // is at work now must not need the caller or a lock that he holds.
    void runAndWait (const Work& work);

    // Whether a thread is at work now.
    bool isBusy() const;

private:
    struct Piece
    {
        Work work;              // or...
        std::thread::id waiter; // ...the turn of a thread that waits for it
        bool isRepeated = false;
    };

    void add (Piece piece);
    void workThrough (Lock& hold) UNCHECKED;

    mutable Mutex lock; // Free while work is done.
    Condition turnGiven;
    std::deque<Piece> waiting GUARDED_BY (lock);
    std::thread::id worker GUARDED_BY (lock); // The default value stands for none.
    bool repeatWaits GUARDED_BY (lock) = false;
};

} // namespace Tarv
