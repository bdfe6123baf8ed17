#pragma once

#include <thread>

namespace support
{

// A thread that does the same over and over, until it is stopped or goes. Made from an action without a word,
// so that several stand in a list.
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
