#include "foundation/system/SystemLocale.h"

#include "platform/system.h"

namespace Tarv
{

BString getSystemLocaleName (uint32_t)
{
    return platform::localeName();
}

} // namespace Tarv
