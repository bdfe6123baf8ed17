#include "foundation/MatchName.h"

#include <gtest/gtest.h>

TEST (MatchName, FindsTheNameThatIsMeant)
{
    const std::vector<Tarv::BString> names = { "studio 2",   "Studio",      "STUDIO",
                                               "Stage left", "Stage right", "Big stage" };

    const struct
    {
        const char* wanted;
        int index;
    } cases[] = {
        { "STUDIO", 2 }, { "studio", 1 }, { "stud", -1 }, { "big", 5 },
        { "stage", -1 }, // Two names begin with it, so the one that contains it isn't meant either.
        { "2", 0 },      { "t", -1 },     { "x", -1 },    { "", -1 },
    };

    for (const auto& [wanted, index] : cases)
        EXPECT_EQ (Tarv::matchName (names, wanted), index) << wanted;
}
