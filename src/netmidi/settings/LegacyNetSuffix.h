#pragma once

#include "foundation/BString.h"
#include "foundation/BStringList.h"

namespace Tr
{

// Older versions added this suffix to the names of peers. The functions remove it.
inline constexpr const char* legacyNetSuffix = " - Net";

Tarv::BString stripLegacyNetSuffix (const Tarv::BString& name);
void stripLegacyNetSuffixes (Tarv::BStringList& names);

// Whether a name with this suffix was found since the program started.
bool wasLegacyNetSuffixSeen();

} // namespace Tr
