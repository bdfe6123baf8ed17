#pragma once

#include "foundation/BString.h"

namespace Tr
{

// Returns what the user has to do if this computer finds no others because it has no IPv4 address. Otherwise
// the text is empty, also if this computer is offline on purpose. See platform::isAddressMissing.
Tarv::BString getAddressAdvice();

} // namespace Tr
