#pragma once

#include "foundation/BString.h"

#include <vector>

namespace Tarv
{

// Finds the name that a user means: the exact name, otherwise the same name ignoring case, otherwise the only
// name that begins with the text, otherwise the only name that contains it. Returns its index. Returns -1 if
// no name matches, or if several do.
int matchName (const std::vector<BString>& names, const BString& wanted);

} // namespace Tarv
