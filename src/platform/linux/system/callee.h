#pragma once

#include "platform/lock.h"

#include <thread>
#include <utility>

namespace platform
{

// A function or object that is called on one thread, and may be replaced on any other. No lock is held during
// the call.
template <typename T>
class Callee
{
public:
    // When this returns, no other thread is calling the former one any more.
    void set (T next)
    {
        Lock hold (lock);
        std::swap (current, next);
        const auto running = calls;
        ended.wait (hold, [&]() REQUIRES (lock)
                    { return ! isCalling || calls != running || caller == std::this_thread::get_id(); });
    }

    // Returns false if there is none.
    template <typename Function>
    bool call (Function&& function)
    {
        T called{};
        {
            const Lock hold (lock);
            if (! current)
                return false;
            called = current;
            caller = std::this_thread::get_id();
            isCalling = true;
            ++calls;
        }
        function (called);
        {
            const Lock hold (lock);
            isCalling = false;
        }
        ended.notify_all();
        return true;
    }

private:
    Mutex lock;
    Condition ended;
    T current GUARDED_BY (lock){};
    std::thread::id caller GUARDED_BY (lock);
    bool isCalling GUARDED_BY (lock) = false;
    unsigned calls GUARDED_BY (lock) = 0;
};

} // namespace platform
