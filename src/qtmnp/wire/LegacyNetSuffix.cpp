#include "qtmnp/wire/LegacyNetSuffix.h"

#include <atomic>

namespace Tr
{

using Tarv::BString;

namespace
{
std::atomic<bool> wasSeen{ false };
}

BString stripLegacyNetSuffix (const BString& name)
{
    const BString suffix (" - Net");
    if (! name.endsWith (suffix))
        return name;
    wasSeen = true;
    return name.withoutSuffix (suffix);
}

void stripLegacyNetSuffixes (Tarv::BStringList& names)
{
    for (auto& name : names.list)
        name = stripLegacyNetSuffix (name);
}

bool wasLegacyNetSuffixSeen()
{
    return wasSeen;
}

} // namespace Tr
