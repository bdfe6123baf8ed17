#include "foundation/system/OSVersion.h"

#include "platform/system.h"

namespace Tarv
{

bool getOSVersion (OSVersion& version)
{
    // The newest version, so that nothing switches to a method for old systems.
    version = { 11, 0, 26200, 1 };
    return true;
}

BString getOSVersionString()
{
    return platform::systemName();
}

} // namespace Tarv
