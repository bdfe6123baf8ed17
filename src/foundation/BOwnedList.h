#pragma once

#include "foundation/BList.h"

#include <type_traits>
#include <utility>
#include <vector>

namespace Tarv
{

// A list of pointers that owns the objects. It deletes them when they are replaced or removed, and when the
// list is destroyed. take() returns an element without deleting it. The destructor of an element may use the
// list.
template <typename T>
class BOwnedList : public BList<T>
{
    static_assert (std::is_pointer_v<T>, "The elements are pointers: write BOwnedList<Thing*>");

public:
    BOwnedList() = default;

    BOwnedList (const BOwnedList&) = delete;
    BOwnedList& operator= (const BOwnedList&) = delete;

    ~BOwnedList() override
    {
        while (BOwnedList::clear())
        {
        }
    }

    // Call set() to replace an element.
    T operator[] (int index) const { return items[static_cast<size_t> (index)]; }

    void set (int index, T value) override
    {
        const auto old = std::exchange (items[static_cast<size_t> (index)], value);
        if (old != value)
            delete old;
    }

    // Removes one element and returns it to the caller, which then owns it. `index` isn't checked.
    T take (int index)
    {
        const auto taken = (*this)[index];
        BList<T>::removeAt (index, 1);
        return taken;
    }

    bool removeAt (int index, int n = 1) override
    {
        std::vector<T> leaving;
        if (index >= 0 && index < this->size() && n > 0)
            leaving.assign (items.begin() + index,
                            items.begin() + index + std::min (n, this->size() - index));
        const bool valid = BList<T>::removeAt (index, n);
        for (auto* element : leaving)
            delete element;
        return valid;
    }

    bool clear() override
    {
        if (this->isEmpty())
            return false;

        std::vector<T> leaving;
        leaving.swap (items);
        for (auto* element : leaving)
            delete element;
        return true;
    }

private:
    using BList<T>::items;
};

} // namespace Tarv
