#include "midi/virtual/RecentPortNames.h"

#include <gtest/gtest.h>
#include <string>

using Tr::RecentPortNames;

static std::string list (const RecentPortNames& names, bool isInput)
{
    Tarv::BStringList result;
    names.appendTo (isInput, result);
    result.separator = " ";
    return result.join().c_str();
}

TEST (RecentPortNames, rememberForHalfAMinute)
{
    RecentPortNames names;
    names.removed (true, "A", 1000);
    names.added (true, "B", 20000);
    names.added (false, "A", 20000);
    names.removed (true, "", 20000);
    EXPECT_TRUE (names.wasRemoved (true, "A"));
    EXPECT_FALSE (names.wasRemoved (false, "A"));
    EXPECT_EQ (list (names, true), "A B ");
    EXPECT_EQ (list (names, false), "A ");

    EXPECT_FALSE (names.expire (31000));
    EXPECT_TRUE (names.expire (31001));
    EXPECT_EQ (list (names, true), "B ");
    EXPECT_FALSE (names.expire (50000));
    EXPECT_TRUE (names.expire (50001));
    EXPECT_EQ (list (names, true) + list (names, false), "");
}

TEST (RecentPortNames, theLatestChangeCounts)
{
    RecentPortNames names;
    names.removed (true, "A", 1000);
    names.added (true, "A", 2000);
    EXPECT_FALSE (names.wasRemoved (true, "A"));
    names.removed (true, "A", 3000);
    EXPECT_EQ (list (names, true), "A ");
    names.takeBack (true, "A");
    EXPECT_EQ (list (names, true), "");
}
