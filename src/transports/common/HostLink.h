#pragma once

#include "platform/lock.h"

#include <memory>
#include <utility>

namespace Tr
{

// The host of this computer that a session belongs to, while there is one. Any thread may call it, with any
// lock held: MIDI goes out without that of the family.
template <typename Host>
class HostLink
{
public:
    std::shared_ptr<Host> get() const
    {
        const Lock hold (lock);
        return host.lock();
    }

    // False when it is that one already.
    bool set (const std::shared_ptr<Host>& next)
    {
        std::shared_ptr<Host> before; // If this holds the last host longest, he ends without the lock.
        const Lock hold (lock);
        before = std::exchange (host, next).lock();
        return before != next;
    }

private:
    mutable Mutex lock;
    std::weak_ptr<Host> host GUARDED_BY (lock);
};

} // namespace Tr
