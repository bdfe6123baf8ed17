#include "foundation/BRWLock.h"

namespace Tarv
{

void BRWLock::lockShared()
{
    std::unique_lock hold (lock);
    released.wait (hold, [this] { return recursion == 0 || isOwner(); });
    ++readers;
}

void BRWLock::unlockShared()
{
    const std::lock_guard hold (lock);
    if (--readers == 0)
        released.notify_all();
}

void BRWLock::lockExclusive()
{
    std::unique_lock hold (lock);
    if (! isOwner())
    {
        released.wait (hold, [this] { return recursion == 0 && readers == 0; });
        owner = std::this_thread::get_id();
    }
    ++recursion;
}

void BRWLock::unlockExclusive()
{
    const std::lock_guard hold (lock);
    if (--recursion == 0)
    {
        owner = {};
        released.notify_all();
    }
}

} // namespace Tarv
