#pragma once

#include "foundation/BString.h"
#include "foundation/BStringList.h"

namespace Tr
{

// Older versions gave the names of peers this ending. The functions take it away.
inline constexpr const char* legacyNetSuffix = " - Net";

Tarv::BString stripLegacyNetSuffix (const Tarv::BString& name);
void stripLegacyNetSuffixes (Tarv::BStringList& names);

// Whether such a name was met since the start of the program.
bool wasLegacyNetSuffixSeen();

} // namespace Tr
