#include "netmidi/settings/LegacyNetSuffix.h"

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
    if (! name.endsWith (legacyNetSuffix))
        return name;
    wasSeen = true;
    return name.withoutSuffix (legacyNetSuffix);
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
