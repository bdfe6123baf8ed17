#include "foundation/BStringIdMap.h"

#include <atomic>
#include <cctype>

namespace Tarv
{

unsigned BStringIdMap::getId (const BString& name)
{
    static std::atomic<unsigned> next{ 1 };

    BString upper;
    upper.ensureCapacity (name.length());
    for (const char* c = name.c_str(); *c != 0; ++c)
        upper += *c >= 'a' && *c <= 'z' ? static_cast<char> (*c - 'a' + 'A') : *c;

    bool isNew = false;
    auto* element = ids.findOrInsert (upper, &isNew);
    if (isNew)
        element->value = next++;
    return element->value;
}

} // namespace Tarv
