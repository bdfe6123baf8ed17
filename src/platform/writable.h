#pragma once

#include <vector>

namespace platform
{

// Lets one thread wait for many sockets and serial ports at once, until one of them takes bytes again.
class WritableWait
{
public:
    WritableWait();
    ~WritableWait();

    WritableWait (const WritableWait&) = delete;
    WritableWait& operator= (const WritableWait&) = delete;

    // Returns when one of these descriptors takes bytes or is broken, after wake(), or after that time; a
    // negative time stands for no limit, a negative descriptor for none. They stay open during the wait.
    void wait (const std::vector<int>& descriptors, int milliseconds);

    // Ends a wait, the next one if none is under way. Any thread may call it.
    void wake();

private:
    const int event;
};

} // namespace platform
