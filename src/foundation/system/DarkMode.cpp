#include "foundation/system/DarkMode.h"

#include "platform/desktop.h"

namespace Tarv
{

bool isSystemDarkMode()
{
    return platform::isDarkTheme();
}

} // namespace Tarv
