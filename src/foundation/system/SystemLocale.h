#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// Language and country of the user, for example "en_US"; empty when unknown. There is one locale only,
// whatever the number.
BString getSystemLocaleName (uint32_t localeId = 0);

} // namespace Tarv
