#include "foundation/system/OSVersion.h"

#include <gtest/gtest.h>

using namespace Tarv;

TEST (OSVersion, newestNumbersAndTheRealName)
{
    OSVersion version;
    EXPECT_TRUE (getOSVersion (version));
    EXPECT_EQ (version.major, 11);
    EXPECT_EQ (version.build, 26200);
    EXPECT_FALSE (getOSVersionString().isEmpty());
}
