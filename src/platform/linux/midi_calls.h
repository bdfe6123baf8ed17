#pragma once

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

namespace platform
{

// The callbacks of one handle. After `close` has returned none runs, but for one that closes itself.
class MidiCalls
{
public:
    // Runs `function` unless the handle is closed, which makes it false.
    template <typename Function>
    bool run (Function&& function)
    {
        {
            const std::lock_guard hold (lock);
            if (closed)
                return false;
            running.push_back (std::this_thread::get_id());
        }
        function();
        {
            const std::lock_guard hold (lock);
            running.erase (std::find (running.begin(), running.end(), std::this_thread::get_id()));
        }
        ended.notify_all();
        return true;
    }

    bool isClosed() const
    {
        const std::lock_guard hold (lock);
        return closed;
    }

    // Waits until no other thread is inside a callback.
    void wait()
    {
        std::unique_lock hold (lock);
        ended.wait (hold,
                    [this]
                    {
                        return std::all_of (running.begin(), running.end(),
                                            [] (auto id) { return id == std::this_thread::get_id(); });
                    });
    }

    // No new callback starts.
    void forbid()
    {
        const std::lock_guard hold (lock);
        closed = true;
    }

    void close()
    {
        forbid();
        wait();
    }

private:
    mutable std::mutex lock;
    std::condition_variable ended;
    std::vector<std::thread::id> running;
    bool closed = false;
};

} // namespace platform
