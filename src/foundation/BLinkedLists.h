#pragma once

#include <type_traits>
#include <utility>

namespace Tarv
{

// Lists of objects that carry the link themselves, as a member "Thing* next", and are in one list at most.
// T is Thing*. The lists own nothing, allocate nothing and take no lock. take() removes the first object,
// or gives null. They differ in where add() puts a new one.

// Behind all that it does not precede by operator<.
template <typename T>
class BLinkedListSorted
{
    static_assert (std::is_pointer_v<T>);

public:
    void add (T element)
    {
        T* link = &first;
        while (*link != nullptr && ! (*element < **link))
            link = &(*link)->next;
        element->next = std::exchange (*link, element);
    }

    T take() { return first != nullptr ? std::exchange (first, first->next) : nullptr; }

private:
    T first = nullptr;
};

// At the end.
template <typename T>
class BLinkedListQueue
{
    static_assert (std::is_pointer_v<T>);

public:
    void add (T element)
    {
        element->next = nullptr;
        (first != nullptr ? last->next : first) = element;
        last = element;
    }

    T take() { return first != nullptr ? std::exchange (first, first->next) : nullptr; }

private:
    T first = nullptr;
    T last = nullptr; // valid while there is a first one
};

// At the beginning.
template <typename T>
class BLinkedListStack
{
    static_assert (std::is_pointer_v<T>);

public:
    void add (T element) { element->next = std::exchange (first, element); }

    T take() { return first != nullptr ? std::exchange (first, first->next) : nullptr; }

private:
    T first = nullptr;
};

} // namespace Tarv
