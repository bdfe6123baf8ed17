#pragma once

#include "foundation/BString.h"
#include "foundation/BStringList.h"

namespace Tr
{

// Order for sets and maps whose keys are names.
struct IgnoringCase
{
    bool operator() (const Tarv::BString& a, const Tarv::BString& b) const
    {
        return Tarv::BStringList::compareIgnoreCase (a, b) < 0;
    }
};

} // namespace Tr
