#include "netmidi/ports/QualifyName.h"

#include "foundation/Utf8.h"
#include "netmidi/settings/LegacyNetSuffix.h"

namespace Tr
{

using Tarv::BString;

BString hostPrefix (const BString& host)
{
    return Tarv::cutUtf8 (host.withoutSuffix (legacyNetSuffix).trim(), 1000) + ":";
}

BString qualifyName (const BString& name, const BString& host)
{
    const auto prefix = hostPrefix (host);
    return name.startsWith (prefix.c_str(), true) ? name : prefix + name;
}

} // namespace Tr
