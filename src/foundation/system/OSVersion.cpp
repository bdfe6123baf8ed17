#include "foundation/system/OSVersion.h"

#include "platform/system.h"

namespace Tarv
{

bool getOSVersion (OSVersion& version)
{
    // The newest there is: nothing may switch to a way made for old systems.
    version = { 11, 0, 26200, 1 };
    return true;
}

BString getOSVersionString()
{
    return platform::systemName();
}

} // namespace Tarv
