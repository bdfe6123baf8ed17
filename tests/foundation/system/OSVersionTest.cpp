#include "foundation/system/OSVersion.h"

#include <gtest/gtest.h>

using namespace Tarv;

TEST (OSVersion, namesOfWindows)
{
    struct Case
    {
        int major, minor, build;
        const char* name;
    };

    for (const auto& [major, minor, build, name] : {
             Case{ 12, 0, 1, "11" },
             { 11, 0, 26200, "11" },
             { 10, 0, 22631, "11" },
             { 10, 0, 21996, "11" },
             { 10, 0, 21995, "10" },
             { 6, 3, 9600, "8.1" },
             { 6, 2, 9200, "8" },
             { 6, 1, 7601, "7" },
             { 6, 0, 6002, "Vista" },
             { 5, 2, 3790, "XP" },
             { 5, 1, 2600, "XP" },
             { 5, 0, 2195, "" },
             { 4, 10, 1998, "" },
         })
        EXPECT_EQ (toWindowsVersionName (major, minor, build), name) << major << '.' << minor << '.' << build;
}

TEST (OSVersion, newestNumbersAndTheRealName)
{
    OSVersion version;
    EXPECT_TRUE (getOSVersion (version));
    EXPECT_EQ (version.major, 11);
    EXPECT_EQ (version.build, 26200);
    EXPECT_FALSE (getOSVersionString().isEmpty());
    EXPECT_TRUE (getWindowsVersionName().isEmpty());
    EXPECT_TRUE (getWindowsReleaseText().isEmpty());
}
