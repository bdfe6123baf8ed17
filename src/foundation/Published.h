#pragma once

#include "platform/lock.h"

#include <memory>
#include <utility>

namespace Tarv
{

// A value that many threads read while another replaces it. Readers get the value whole and keep it
// alive for as long as they hold it; nobody ever sees it change.
//
//     const auto now = list.get(); // In a variable: a loop over *list.get() would outlive its list.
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
        // `next` takes the old value along and outlives the lock: the end of a value may run other code.
        const Lock hold (lock);
        value.swap (next);
    }

private:
    mutable Mutex lock;
    std::shared_ptr<const T> value GUARDED_BY (lock);
};

} // namespace Tarv
