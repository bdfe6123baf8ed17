#include "foundation/system/OSVersion.h"

#include "platform/system.h"

#include <utility>

namespace Tarv
{

bool getOSVersion (OSVersion& version)
{
    // The newest there is: nothing may switch to a way made for old systems.
    version = { 11, 0, 26200, 1 };
    return true;
}

BString toWindowsVersionName (int major, int minor, int build)
{
    constexpr int firstBuildOf11 = 21996;
    if (major == 10 && build >= firstBuildOf11)
        major = 11;

    struct Name
    {
        int major, minor;
        const char* text;
    };

    for (const auto& [fromMajor, fromMinor, text] : { Name{ 11, 0, "11" },
                                                      { 10, 0, "10" },
                                                      { 6, 3, "8.1" },
                                                      { 6, 2, "8" },
                                                      { 6, 1, "7" },
                                                      { 6, 0, "Vista" },
                                                      { 5, 1, "XP" } })
        if (std::pair (major, minor) >= std::pair (fromMajor, fromMinor))
            return text;
    return {};
}

BString getWindowsVersionName()
{
    return {};
}

BString getWindowsReleaseText()
{
    return {};
}

BString getOSVersionString()
{
    return platform::systemName();
}

} // namespace Tarv
