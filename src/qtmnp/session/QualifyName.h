#pragma once

#include "foundation/BString.h"

namespace Tr
{

// What the names of a peer's ports begin with: "Studio:" for the hosts "Studio" and "Studio - Net".
Tarv::BString hostPrefix (const Tarv::BString& host);

// "Studio:Keys". A name that begins with the prefix already, ignoring case, stays as it is.
Tarv::BString qualifyName (const Tarv::BString& name, const Tarv::BString& host);

} // namespace Tr
