#pragma once

#include "platform/lock.h"

#include <memory>
#include <utility>

namespace Tarv
{

// A value that many threads read while another thread replaces it. `get` returns the current value. That
// value never changes, and exists as long as a reader holds it.
//
//     const auto now = list.get(); // in a variable, because a loop over *list.get() would outlive the list
//     for (const auto& item : *now) ...
template <typename T>
class Published
{
public:
    Published() = default;

    explicit Published (std::shared_ptr<const T> first) : value (std::move (first)) {}

    Published (const Published&) = delete;
    Published& operator= (const Published&) = delete;

    std::shared_ptr<const T> get() const
    {
        const Lock hold (lock);
        return value;
    }

    void set (std::shared_ptr<const T> next)
    {
        // `next` receives the old value and is destroyed after the lock is released, because the destructor
        // of a value may run other code.
        const Lock hold (lock);
        value.swap (next);
    }

private:
    mutable Mutex lock;
    std::shared_ptr<const T> value GUARDED_BY (lock);
};

} // namespace Tarv
