#pragma once

#include "foundation/BString.h"

namespace Tr
{

// The name under which a computer can be announced: without dots and double blanks, and not too long.
Tarv::BString toServiceName (const Tarv::BString& name);

} // namespace Tr
