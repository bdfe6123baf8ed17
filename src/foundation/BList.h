#pragma once

#include <algorithm>
#include <initializer_list>
#include <type_traits>
#include <utility>
#include <vector>

namespace Tarv
{

// A growable array. Not thread-safe. A list of pointers doesn't own the objects; see BOwnedList for that.
template <typename T>
class BList
{
    static_assert (! std::is_same_v<T, bool>, "A list of bool has no elements to point at");

public:
    using value_type = T;
    using const_iterator = typename std::vector<T>::const_iterator;

    BList() = default;

    BList (std::initializer_list<T> values) : items (values) {}

    BList (const BList&) = default;
    BList (BList&&) noexcept = default;
    BList& operator= (const BList&) = default;
    BList& operator= (BList&&) noexcept = default;
    virtual ~BList() = default;

    int size() const { return static_cast<int> (items.size()); }

    bool isEmpty() const { return items.empty(); }

    // `index` isn't checked.
    const T& operator[] (int index) const { return items[static_cast<size_t> (index)]; }

    T& operator[] (int index) { return items[static_cast<size_t> (index)]; }

    auto begin() { return items.begin(); }

    auto end() { return items.end(); }

    auto begin() const { return items.begin(); }

    auto end() const { return items.end(); }

    // Returns the index of the first equal element, or -1. Pointers are compared by identity.
    int indexOf (const T& value) const
    {
        const auto found = std::find (items.begin(), items.end(), value);
        return found == items.end() ? -1 : static_cast<int> (found - items.begin());
    }

    bool contains (const T& value) const { return indexOf (value) >= 0; }

    // Replaces an element. `index` isn't checked.
    virtual void set (int index, T value) { (*this)[index] = std::move (value); }

    void add (T value) { items.push_back (std::move (value)); }

    // Returns false if the list already has an equal element.
    bool addUnique (T value)
    {
        if (contains (value))
            return false;
        add (std::move (value));
        return true;
    }

    // An `index` outside the list stands for its nearest end.
    void insertAt (int index, T value)
    {
        items.insert (items.begin() + std::clamp (index, 0, size()), std::move (value));
    }

    // Removes the first equal element. Returns false if there is none.
    bool remove (const T& value) { return removeAt (indexOf (value)); }

    // Removes up to `n` elements. Returns false if `index` is outside the list or `n` is negative.
    virtual bool removeAt (int index, int n = 1)
    {
        if (index < 0 || index >= size() || n < 0)
            return false;
        const auto first = items.begin() + index;
        items.erase (first, first + std::min (n, size() - index));
        return true;
    }

    // Returns whether there were elements.
    virtual bool clear()
    {
        const bool had = ! isEmpty();
        items.clear();
        return had;
    }

protected:
    std::vector<T> items;
};

} // namespace Tarv
