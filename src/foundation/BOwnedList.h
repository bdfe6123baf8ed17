#pragma once

#include "foundation/DisposingList.h"

namespace Tarv
{

struct DeleteElement
{
    template <typename T>
    static void dispose (T* element)
    {
        delete element;
    }

    template <typename T>
    static void dropSecondHold (T*)
    {
    }
};

// A list of pointers that deletes its elements: when they are replaced or removed and when it ends
// itself. take() hands one back instead.
template <typename T>
class BOwnedList : public DisposingList<T, DeleteElement>
{
public:
    using DisposingList<T, DeleteElement>::DisposingList;
};

} // namespace Tarv
