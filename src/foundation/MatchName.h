#pragma once

#include "foundation/BString.h"

#include <vector>

namespace Tarv
{

// The index of the name that a user means: the very name, else the same ignoring case, else the only one
// that begins with the text, else the only one that contains it. -1 when there is none, or no only one.
int matchName (const std::vector<BString>& names, const BString& wanted);

} // namespace Tarv
