#pragma once

#include "foundation/BMap.h"
#include "foundation/BString.h"

namespace Tarv
{

// Gives each name a number of its own, whatever its case. No two names get the same number, also not
// from different maps. It takes no lock.
class BStringIdMap
{
public:
    unsigned getId (const BString& name); // above 0

private:
    BMap<BString, unsigned> ids; // by upper-case name
};

} // namespace Tarv
