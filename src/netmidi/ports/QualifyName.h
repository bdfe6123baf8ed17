#pragma once

#include "foundation/BString.h"

namespace Tr
{

// The prefix for the names of a peer's ports: "Studio:" for the hosts "Studio" and "Studio - Net".
Tarv::BString hostPrefix (const Tarv::BString& host);

// The name with this prefix: "Studio:Keys". A name that already has the prefix, ignoring case, isn't changed.
Tarv::BString qualifyName (const Tarv::BString& name, const Tarv::BString& host);

} // namespace Tr
