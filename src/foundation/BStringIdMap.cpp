#include "foundation/BStringIdMap.h"

#include <atomic>

namespace Tarv
{

unsigned BStringIdMap::getId (const BString& name)
{
    static std::atomic<unsigned> next{ 1 };

    bool isNew = false;
    auto* element = ids.findOrInsert (name.upperCase(), &isNew);
    if (isNew)
        element->value = next++;
    return element->value;
}

} // namespace Tarv
