#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// The user's language and country, for example "en_US"; empty if unknown. `localeId` is ignored, because
// there is only one locale.
BString getSystemLocaleName (uint32_t localeId = 0);

} // namespace Tarv
