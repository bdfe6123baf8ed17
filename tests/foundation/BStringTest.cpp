#include "foundation/BString.h"

#include "foundation/Utf8.h"

#include <gtest/gtest.h>
#include <thread>
#include <vector>

using Tarv::BString;

namespace
{

// Returns the bytes in hexadecimal, so that a broken sequence is visible.
std::string bytesOf (const BString& text)
{
    return BString::hexDump (text.c_str(), text.length()).c_str();
}

} // namespace

TEST (BString, ConvertsAnyBytesToUtf16)
{
    const struct
    {
        const char* bytes;
        int spareRoom;
        std::u16string wide;
        const char* back;
    } cases[] = {
        { "", 0, u"", "" },
        { "abc", 0, u"abc", "61 62 63" },
        { "A\xA9"
          "B",
          0, u"A\u00A9B", "41 C2 A9 42" },
        { "\xFF", 0, u"\u00FF", "C3 BF" },
        { "\xF0\x9F\x98\x80", 0, u"\U0001F600", "F0 9F 98 80" },
        { "Fl\xF6te", 0, u"Fl\u00F6te", "46 6C C3 B6 74 65" }, // is Latin-1 as a whole
        { "Caf\xE9", 0, u"Caf\u00E9", "43 61 66 C3 A9" },
        { "\xE9\xE8\xC3\xA9", 8, u"\u00E9\u00E8\u00E9", "C3 A9 C3 A8 C3 A9" },
        { "\xE2\x82", 0, u"\u00E2\u0082", "C3 A2 C2 82" },
    };

    for (const auto& c : cases)
    {
        const BString text (c.bytes, INT_MAX, static_cast<int> (strlen (c.bytes)) + c.spareRoom);
        EXPECT_EQ (text.toWide(), c.wide) << bytesOf (text);
        EXPECT_EQ (bytesOf (BString (text.toWide())), c.back);
        EXPECT_EQ (bytesOf (BString (text.toUtf32())), c.back);
    }
}

TEST (BString, TakesSurrogatesAsTheyCome)
{
    EXPECT_EQ (BString (u"a\xD83D"), "a");
    EXPECT_EQ (BString (u"a\xD83D\xDE00", 2), "a");
    // No valid pair, and the code point would be too large.
    EXPECT_EQ (bytesOf (BString (u"\xDFFF\xFFFF")), "F0 91 BF BF");
}

TEST (BString, CopiesShareUntilOneChanges)
{
    BString first ("first");
    BString second = first;
    EXPECT_EQ (first.c_str(), second.c_str());
    second += " and more";
    EXPECT_EQ (first, "first");
    EXPECT_EQ (second, "first and more");

    const BString third = second;
    second.clear();
    EXPECT_EQ (third, "first and more");
    EXPECT_TRUE (second.isEmpty());

    BString reserved;
    reserved.ensureCapacity (100);
    const char* const buffer = reserved.c_str();
    reserved += "text";
    reserved.clear();
    reserved += "again";
    EXPECT_EQ (reserved.c_str(), buffer);
}

TEST (BString, IsMadeFromItself)
{
    BString text ("ab");
    text.append (text);
    text.appendChars (text.c_str() + 1, 2);
    EXPECT_EQ (text, "ababba");
    text.printf ("%s-%s", text.c_str(), text.c_str() + 4);
    EXPECT_EQ (text, "ababba-ba");
    const BString& same = text;
    text = same;
    EXPECT_EQ (text, "ababba-ba");
}

TEST (BString, WideFormFollowsTheText)
{
    BString text ("one");
    const BString other ("other");
    const char16_t* const before = text.toWide();
    EXPECT_EQ (text.toWide(), before);
    EXPECT_EQ (std::u16string (other.toWide()) + text.toWide(), u"otherone");
    text.clear();
    text += "two";
    EXPECT_EQ (text.toWide(), std::u16string (u"two"));
    EXPECT_EQ (*text.toUtf32(), 't');
}

TEST (BString, CopiesAreUsedOnManyThreads)
{
    for (int round = 0; round < 50; ++round)
    {
        const BString shared = BString::format ("Port \u00E9 %d", round);
        const std::u16string expected = u"Port \u00E9 " + std::u16string (BString::fromInt (round).toWide());
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i)
            threads.emplace_back (
                [copy = shared, &expected]() mutable
                {
                    EXPECT_EQ (copy.toWide(), expected);
                    EXPECT_EQ (copy.toUtf32()[5], 0xE9U);
                    copy += "!";
                    EXPECT_EQ (copy.toWide(), expected + u"!");
                });
    }
}

TEST (BString, GivesParts)
{
    EXPECT_EQ (BString ("abcdef").substring (2), "cdef");
    EXPECT_EQ (BString ("abcdef").substring (2, 3), "cde");
    EXPECT_EQ (BString ("abc").substring (10, 2), "");
    EXPECT_EQ (BString ("abc").substring (-1, 2), "");
    EXPECT_EQ (BString ("abc").substring (0, 0), "");
    EXPECT_EQ (BString ("abc", 2), "ab");
    EXPECT_EQ (BString (std::string ("ab\0c", 4)), "ab");
    EXPECT_EQ ("a" + BString ("b") + "c" + '\0' + static_cast<const char*> (nullptr) + BString ("d"), "abcd");
}

TEST (BString, IsCutBetweenCharacters)
{
    const BString text ("a\u00E9\U0001F600");
    const char* const expected[] = { "",        "a",       "a",          "a\u00E9",   "a\u00E9",
                                     "a\u00E9", "a\u00E9", text.c_str(), text.c_str() };
    for (int i = 0; i < 9; ++i)
        EXPECT_EQ (Tarv::cutUtf8 (text, i), expected[i]) << i;
    EXPECT_EQ (Tarv::cutUtf8 (text, -1), "");
    EXPECT_EQ (Tarv::cutToUnits (text, 3), "a\u00E9");
    EXPECT_EQ (Tarv::cutToUnits (text, 4), text);
}

TEST (BString, IsValidUtf8WhateverComesFromOutside)
{
    const std::pair<std::string, const char*> cases[] = {
        { "a\u00E9\U0001F600", "a\u00E9\U0001F600" },
        { "a\xED\xA0\x80z", "a?z" }, // half of a surrogate pair
        { "\xED\xBF\xBF", "?" },
        { "\xEE\x80\x80", "\uE000" },
        { "\xF4\x90\x80\x80", "?" }, // above the last code point
        { "\xE0\x80\x8A", "?" },     // an overlong line feed
        { "\xFF", "\u00FF" },
        { "Fl\xF6te", "Fl\u00F6te" },
        { "a\xE2\x82", "a" }, // cut off by the sender
        { "a\xF0", "a" },
    };
    for (const auto& [given, expected] : cases)
    {
        // An exact copy, so that the address sanitizer notices reads beyond the end.
        const std::vector<uint8_t> bytes (given.begin(), given.end());
        EXPECT_EQ (Tarv::cleanUtf8 (bytes.data(), static_cast<int> (bytes.size())), expected) << expected;
        EXPECT_EQ (Tarv::cleanUtf8 (BString (given)), expected) << "The name of a port may be cut, too.";
    }
}

TEST (BString, FormatsTextsOfAnyLength)
{
    for (const int length : { 0, 511, 512, 70000, 0xFFFFF, 0x200000 })
    {
        const BString text = BString::format ("%s", std::string (static_cast<size_t> (length), 'x').c_str());
        EXPECT_EQ (text.length(), std::min (length, 0xFFFFF));
    }
    EXPECT_EQ (BString::format ("%d %5.2f|%s", 7, 1.5, "s"), "7  1.50|s");
    // A text from outside isn't used as a format string.
    const BString outside ("%n%s");
    EXPECT_EQ (BString::format (outside), "%n%s");
    BString text;
    text.printf (outside);
    EXPECT_EQ (text, "%n%s");
}
