#pragma once

#include <thread>

namespace support
{

// A thread that repeats an action until it is stopped or destroyed. The constructor converts implicitly, so
// that several actions can be written as a list.
class Repeating
{
public:
    template <typename Action>
    Repeating (Action action) :
        thread (
            [action] (const std::stop_token& end)
            {
                while (! end.stop_requested())
                    action();
            })
    {
    }

    void stop()
    {
        thread.request_stop();
        thread.join();
    }

private:
    std::jthread thread;
};

} // namespace support
