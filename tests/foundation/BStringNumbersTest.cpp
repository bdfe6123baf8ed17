#include "foundation/BString.h"

#include <gtest/gtest.h>
#include <limits>
#include <tuple>

using Tarv::BString;

TEST (BStringNumbers, AreWritten)
{
    const double inf = std::numeric_limits<double>::infinity();
    const std::pair<BString, const char*> cases[] = {
        { BString::fromInt (INT_MIN), "-2147483648" },
        { BString::fromInt64 (INT64_MIN), "-9223372036854775808" },
        { BString::fromDouble (3.14159, 8, 3), "   3.142" },
        { BString::fromDouble (-0.5, -6, 1), "-0.5  " },
        { BString::fromDouble (2.5, 1, 0), "2" },
        { BString::fromDouble (inf, 1, 20), "inf" },
        { BString::hex16 (0x1A, 4), "001A" },
        { BString::hex16 (0x12345, 0), "2345" },
        { BString::hex16 (0, 0), "" },
        { BString::hex16 (0xBEEF, 9), "BEEF" },
        { BString::hex32 (-1, 2), "FFFFFFFF" },
        { BString::hex32 (0, 0), "0" },
        { BString::hex32 (0xAB, 8), "000000AB" },
        { BString::hexDump ("\x00\x1F\xA5", 3, 2), "00 1F..." },
        { BString::hexDump ("\x00\x1F\xA5", 3, 0), "00 1F A5" },
        { BString::hexDump (nullptr, 3, 0), "" },
        { BString::hexDump ("x", -1, -1), "" },
        { BString ("a b/c~_\u00E9\x7F").urlEncode(), "a%20b/c~%5F%C3%A9%7F" },
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ (text, expected);
    EXPECT_EQ (BString::fromDouble (1e100, 1, 20), BString::format ("%.20f", 1e100));
    EXPECT_EQ (BString::fromDouble (-std::numeric_limits<double>::max(), 1, 20).length(), 1 + 309 + 21);
}

TEST (BStringNumbers, AreRead)
{
    const struct
    {
        const char* text;
        int asInt;
        unsigned asUnsigned; // default 7
        int asHex;           // default -1
    } cases[] = {
        { "", 0, 7, -1 },
        { "   ", 0, 7, 0 },
        { " 42 ", 42, 42, 0x42 },
        { "42x", 42, 7, -1 },
        { "-5", -5, 0xFFFFFFFB, -1 },
        { "- 5", 0, 7, -1 },
        { "+5", 0, 7, -1 },
        { "ff 00", 0, 7, 255 },
        { "1g", 1, 7, -1 },
        { "\x80 12\xFF", 0, 7, -1 },
        { "\xC2\xA0"
          "12\xEF\xBB\xBF",
          12, 12, -1 },
        { "2000\xC3\xA9", 2000, 7, -1 },
        { "\t\n3", 3, 3, 3 },
        { "4294967295", 0, 4294967295, 0x94967295 - 0x100000000 },
        { "4294967297", 0, 7, 0x94967297 - 0x100000000 },
        { "18446744073709551617", 0, 7, 0x09551617 },
    };

    for (const auto& c : cases)
    {
        EXPECT_EQ (BString (c.text).toInt(), c.asInt) << c.text;
        EXPECT_EQ (BString (c.text).toUnsigned (7), c.asUnsigned) << c.text;
        EXPECT_EQ (BString (c.text).hexToInt (-1), c.asHex) << c.text;
    }
}

TEST (BStringNumbers, AreScannedWithinAText)
{
    const struct
    {
        const char* text;
        int start;
        bool allowHex;
        int used;
        int value;
    } cases[] = {
        { "  -0x1F", 0, true, 7, -31 }, { "0x-1F", 0, true, 5, -31 }, { "-0x-1F", 0, true, -1, 0 },
        { "+-5", 0, true, -1, 0 },      { "+5", 0, false, 2, 5 },     { "0x1F", 0, false, 1, 0 },
        { "0x", 0, true, -1, 0 },       { "-", 0, false, -1, 0 },     { "", 0, false, 0, 0 },
        { "  ", 0, false, 0, 0 },       { "abc", 0, false, 0, 0 },    { "abc", 0, true, 0, 0 },
        { "a12b", 1, false, 2, 12 },    { "a12b", -3, false, 0, 0 },  { "12", 2, false, 0, 0 },
        { "12", 9, false, 0, 0 },       { "0X1F", 0, true, 1, 0 },
    };

    for (const auto& c : cases)
    {
        int value = 99;
        EXPECT_EQ (BString (c.text).scanInt (&value, c.start, c.allowHex), c.used) << c.text;
        EXPECT_EQ (value, c.value) << c.text;
    }

    const struct
    {
        const char* text;
        int pos;
        int maxChars;
        bool good;
        int value;
    } fields[] = {
        { "12:34", 3, -1, true, 34 },        { "12:34", 0, 2, true, 12 },
        { "12:34", 0, 3, false, 0 },         { " -7 x", 0, 4, true, -7 },
        { " -7 x", 0, -1, false, 0 },        { "12", 2, -1, false, 0 },
        { "12", -1, -1, false, 0 },          { "12", 0, 0, false, 0 },
        { "12", 0, INT_MAX, true, 12 },      { "4294967297", 0, -1, false, 0 },
        { "2147483648", 0, -1, false, 0 },   { "-2147483648", 0, -1, true, INT_MIN },
        { "2000\xC3\xA9", 0, -1, false, 0 },
    };

    for (const auto& f : fields)
    {
        int value = 99;
        EXPECT_EQ (BString (f.text).scanIntAt (&value, f.pos, f.maxChars), f.good) << f.text;
        EXPECT_EQ (value, f.value) << f.text;
    }

    int64_t value = 0;
    int consumed = 0;
    EXPECT_TRUE (Tarv::parseIntChars (" -5000000000 ", &value, &consumed));
    EXPECT_EQ (value, -5000000000);
    EXPECT_EQ (consumed, 13);
    EXPECT_TRUE (Tarv::parseIntChars ("-9223372036854775808", &value));
    EXPECT_EQ (value, INT64_MIN);
    EXPECT_FALSE (Tarv::parseIntChars ("9223372036854775808", &value));
    EXPECT_FALSE (Tarv::parseIntChars ("5 6", &value, &consumed));
    EXPECT_EQ (value + consumed, 0);
}

TEST (BStringNumbers, DatesAreRead)
{
    const struct
    {
        const char* text;
        int day = 0, month = 0, year = 0, consumed = 0; // year 0: rejected
    } cases[] = {
        { "2024-03-07", 6, 2, 2024, 10 },
        { "2024/12/31 x", 30, 11, 2024, 10 },
        { " 2024 -03-07", 6, 2, 2024, 12 },
        { "2024- 3-07", 6, 2, 2024, 10 },
        { "7 Mar 2024", 6, 2, 2024, 10 },
        { "7Mar2024,", 6, 2, 2024, 8 },
        { "31 Feb 2023", 30, 1, 2023, 11 },
        { "2024-3-07" },
        { "2024-03/07" },
        { "2024-03-7" },
        { "2024-03-071" },
        { "2024-13-07" },
        { "2024-00-07" },
        { "2024-03-32" },
        { "1899-03-07" },
        { "3000-03-07" },
        { "31 Dec 1899" },
        { "1 jan 2020" },
        { "32 Jan 2020" },
        { "7 Ma" },
        { "7 Mar" },
        { "7 arF 2024" },
        { "18446744073709553640-03-07" }, // would overflow to 2024
        { "" },
    };

    for (const auto& c : cases)
    {
        int day = 99, month = 99, year = 99, consumed = 99;
        EXPECT_EQ (BString (c.text).parseDate (&day, &month, &year, &consumed), c.year != 0) << c.text;
        EXPECT_EQ (std::tie (day, month, year, consumed), std::tie (c.day, c.month, c.year, c.consumed))
            << c.text;
    }
}

TEST (BStringNumbers, TimesAreRead)
{
    const struct
    {
        const char* text;
        int hours, minutes; // -1: rejected
    } cases[] = {
        { "12:30 am", 0, 30 },  { "12:30 PM", 12, 30 }, { "7:5", 7, 5 },       { " 7 :05pm", 19, 5 },
        { "23:59:xx", 23, 59 }, { "0:00 a", 0, 0 },     { "7:05 x pm", 7, 5 }, { "13:00 pm", -1, 0 },
        { "13:00 am", -1, 0 },  { "24:00", -1, 0 },     { "7:60", -1, 0 },     { "7:123", -1, 0 },
        { "7: 5", -1, 0 },      { "7", -1, 0 },         { ":30", -1, 0 },      { "7:", -1, 0 },
    };

    for (const auto& c : cases)
    {
        int hours = 99, minutes = 99;
        const bool good = c.hours >= 0;
        EXPECT_EQ (BString (c.text).parseTimeHM (&hours, &minutes), good) << c.text;
        EXPECT_EQ (hours, good ? c.hours : 0) << c.text;
        EXPECT_EQ (minutes, c.minutes) << c.text;
    }

    int hours = 0, minutes = 0, seconds = 0;
    EXPECT_TRUE (BString ("1:02:03 pm").parseTimeHMS (&hours, &minutes, &seconds));
    EXPECT_EQ (std::tuple (hours, minutes, seconds), std::tuple (13, 2, 3));
    EXPECT_FALSE (BString ("1:02 :03").parseTimeHMS (&hours, &minutes, &seconds));
    EXPECT_EQ (std::tuple (hours, minutes, seconds), std::tuple (0, 0, 0));
}
