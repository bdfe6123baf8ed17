#pragma once

#include <deque>
#include <functional>
#include <mutex>
#include <utility>

namespace Tr
{

// Does work piece by piece, on the threads that bring it: while one of them is at it, others leave theirs and
// go on. So the work needs no lock, and may bring more of its kind.
class WorkInTurn
{
public:
    // The work is done when this returns, unless another thread, or this one further up, was at it.
    void run (std::function<void()> work)
    {
        std::unique_lock hold (lock);
        waiting.push_back (std::move (work));
        if (std::exchange (isBusy, true))
            return;
        while (! waiting.empty())
        {
            auto next = std::move (waiting.front());
            waiting.pop_front();
            hold.unlock();
            next();
            next = nullptr; // Its end may run other code.
            hold.lock();
        }
        isBusy = false;
    }

private:
    std::mutex lock; // Guards what follows; free while work is done.
    std::deque<std::function<void()>> waiting;
    bool isBusy = false;
};

} // namespace Tr
