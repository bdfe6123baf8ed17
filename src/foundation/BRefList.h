#pragma once

#include "foundation/DisposingList.h"
#include "foundation/RefCounted.h"

namespace Tarv
{

struct ReleaseElement
{
    static void dispose (const RefCounted* element) { element->release(); }

    // The slot has the object already, so the caller's hold is one too many, unless it is the only one.
    static void dropSecondHold (const RefCounted* element)
    {
        if (element != nullptr && element->getCount() > 1)
            element->release();
    }
};

// A list of RefCounted objects that holds each of them once. Adding hands the caller's hold to the list:
// retain the object first to keep it too. Objects that leave the list are released.
template <typename T>
class BRefList : public DisposingList<T, ReleaseElement>
{
public:
    using DisposingList<T, ReleaseElement>::DisposingList;
};

} // namespace Tarv
