#include "foundation/CompareText.h"

#include <gtest/gtest.h>

using Tarv::compareChars;
using Tarv::compareVersions;

TEST (CompareText, OrdersCharacters)
{
    const struct
    {
        const char* a;
        const char* b;
        bool ignoreCase;
        int n;
        int order;
    } cases[] = {
        { "abc", "ABD", true, INT_MAX, -1 },
        { "abc", "ABD", true, 2, 0 },
        { "abc", "abd", false, 2, 0 },
        { "abc", "abcd", true, INT_MAX, -1 },
        { "abc", "", true, INT_MAX, 1 },
        { "abc", "ABC", true, INT_MAX, 0 },
        { "x", "x", true, 0, 1 },
        { "", "x", false, 0, 0 },
        { "\u00E9", "a", false, INT_MAX, 1 },
        { "\u00E9", "z", true, INT_MAX, 1 },
    };

    for (const auto& c : cases)
    {
        const int order = compareChars (c.a, c.b, c.ignoreCase, c.n);
        EXPECT_EQ ((order > 0) - (order < 0), c.order) << c.a << ", " << c.b;
    }
}

TEST (CompareText, OrdersVersions)
{
    const char* const ascending[] = { "1.2alpha", "1.2beta", "1.2rc1",   "1.2RC2", "1.2trial", "1.2demo",
                                      "1.2",      "1.9",     "1.10beta", "1.10",   "1.99.99",  "2.0" };
    for (int i = 0; i < 12; ++i)
        for (int k = 0; k < 12; ++k)
            EXPECT_EQ (compareVersions (ascending[i], ascending[k]), i < k   ? -1
                                                                     : i > k ? 1
                                                                             : 0)
                << ascending[i] << ", " << ascending[k];

    EXPECT_EQ (compareVersions ("1.2", "1.2.0"), 0);
    EXPECT_EQ (compareVersions ("1.2rc", "1.2rc1"), 0);
    EXPECT_EQ (compareVersions ("1.12b", "1.12-"), 0);
    EXPECT_EQ (compareVersions ("", "0"), 0);
}
