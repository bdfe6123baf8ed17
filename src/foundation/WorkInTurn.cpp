#include "foundation/WorkInTurn.h"

#include "platform/lock.h"

#include <utility>

namespace Tarv
{

void WorkInTurn::run (Work work)
{
    add ({ std::move (work), {}, false });
}

void WorkInTurn::repeat (Work work)
{
    add ({ std::move (work), {}, true });
}

void WorkInTurn::add (Piece piece)
{
    Lock hold (lock);
    if (piece.isRepeated && std::exchange (repeatWaits, true))
        return;
    waiting.push_back (std::move (piece));
    if (worker != std::thread::id())
        return;
    worker = std::this_thread::get_id();
    workThrough (hold);
}

void WorkInTurn::runAndWait (const Work& work)
{
    const auto self = std::this_thread::get_id();
    Lock hold (lock);
    const bool isInside = worker == self;
    if (worker == std::thread::id())
        worker = self;
    else if (! isInside)
    {
        waiting.push_back ({ {}, self, false });
        turnGiven.wait (hold, [&]() REQUIRES (lock) { return worker == self; });
    }

    hold.unlock();
    work();
    if (isInside)
        return;
    hold.lock();
    workThrough (hold);
}

bool WorkInTurn::isBusy() const
{
    const Lock hold (lock);
    return worker != std::thread::id();
}

void WorkInTurn::workThrough (Lock& hold)
{
    while (! waiting.empty())
    {
        auto next = std::move (waiting.front());
        waiting.pop_front();
        if (next.waiter != std::thread::id())
        {
            // Notify the waiting thread under the lock, because it continues at once, and may delete this
            // object when its work is done.
            worker = next.waiter;
            turnGiven.notify_all();
            return;
        }
        if (next.isRepeated)
            repeatWaits = false; // reset before the work begins, so that later changes cause another run
        hold.unlock();
        next.work();
        next.work = nullptr; // destroyed without the lock, because its destructor may run other code
        hold.lock();
    }
    worker = {};
}

} // namespace Tarv
