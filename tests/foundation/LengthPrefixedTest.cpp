#include "foundation/LengthPrefixed.h"

#include <gtest/gtest.h>

using Tarv::BString;
using Tarv::decodeLengthPrefixed;
using Tarv::encodeLengthPrefixed;

TEST (LengthPrefixed, FieldsFollowEachOther)
{
    const BString text =
        encodeLengthPrefixed ("hello") + encodeLengthPrefixed ("") + encodeLengthPrefixed ("\u00E9");
    EXPECT_EQ (text, "0005hello00000002\u00E9");
    int pos = 0;
    for (const char* expected : { "hello", "", "\u00E9" })
    {
        BString field ("old");
        pos += decodeLengthPrefixed (text, pos, &field);
        EXPECT_EQ (field, expected);
    }
    EXPECT_EQ (pos, text.length());

    const BString longest = encodeLengthPrefixed (std::string (0x10000, 'x'));
    EXPECT_EQ (longest.length(), 4 + 0xFFFF);
    EXPECT_TRUE (longest.startsWith ("FFFFx"));
}

TEST (LengthPrefixed, BrokenFieldsAreRefused)
{
    BString field ("old");
    for (const char* text : { "", "000", "0009hello", "00g1x", "-001x" })
        EXPECT_EQ (decodeLengthPrefixed (text, 0, &field), 0) << text;
    EXPECT_EQ (decodeLengthPrefixed ("0001x", -1, &field), 0);
    EXPECT_EQ (decodeLengthPrefixed ("0001x", 5, &field), 0);
    EXPECT_EQ (decodeLengthPrefixed ("0001x", INT_MAX, &field), 0);
    EXPECT_EQ (field, "old");
    EXPECT_EQ (decodeLengthPrefixed ("000aabcdefghij", 0, &field), 14);
}
