#pragma once

#include <atomic>

namespace Tarv
{

// Base of objects that several owners share. A new object has one owner; the release of the last one
// deletes it. Any thread may retain and release.
class RefCounted
{
public:
    RefCounted() = default;

    // The count belongs to the object, not to its contents.
    RefCounted (const RefCounted&) {}

    RefCounted& operator= (const RefCounted&) { return *this; }

    virtual ~RefCounted() = default;

    void retain() const { count.fetch_add (1, std::memory_order_relaxed); }

    void release() const
    {
        if (count.fetch_sub (1, std::memory_order_acq_rel) == 1)
        {
            // The destructor may hand the object to code that retains and releases it.
            count.store (1, std::memory_order_relaxed);
            delete this;
        }
    }

    int getCount() const { return count.load (std::memory_order_acquire); }

private:
    mutable std::atomic<int> count{ 1 };
};

} // namespace Tarv
