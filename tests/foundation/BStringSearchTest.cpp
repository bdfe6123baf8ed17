#include "foundation/BString.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <vector>

using Tarv::BString;

TEST (BStringSearch, FindsParts)
{
    const struct
    {
        const char* text;
        const char* sub;
        int start;
        bool ignoreCase;
        int index;
    } cases[] = {
        { "note on", "on", 0, false, 5 },  { "note on", "o", 2, false, 5 },
        { "Note ON", "on", 0, false, -1 }, { "Note ON", "on", 0, true, 5 },
        { "abc", "", 0, false, -1 },       { "", "a", 0, true, -1 },
        { "abc", "c", 3, false, -1 },      { "abc", "abcd", 0, true, -1 },
        { "abc", "a", -1, false, -1 },     { "\u00C9", "\u00E9", 0, true, -1 }, // ASCII letters only
    };

    for (const auto& c : cases)
        EXPECT_EQ (BString (c.text).indexOfFrom (c.sub, c.start, c.ignoreCase), c.index)
            << c.text << ", " << c.sub;

    EXPECT_EQ (BString ("a.b.c").lastIndexOf (".b"), 1);
    EXPECT_EQ (BString ("a.b.c").lastIndexOf (""), -1);
    EXPECT_EQ (BString ("a.b.c").lastIndexOfChar ('.'), 3);
    EXPECT_TRUE (BString ("Input 1").startsWith ("input", true));
    EXPECT_FALSE (BString ("Input 1").startsWith ("input"));
    EXPECT_FALSE (BString ("In").startsWith ("Input"));
    EXPECT_FALSE (BString ("In").startsWith (""));
    EXPECT_TRUE (BString ("a.TXT").endsWith (".txt", true));
    EXPECT_FALSE (BString ("a.TXT").endsWith (".txt"));
    EXPECT_FALSE (BString ("t").endsWith (".txt"));
    EXPECT_FALSE (BString ("t").endsWith (""));
}

TEST (BStringSearch, FindsWholeWords)
{
    for (const char* text : { "note on", "(on)", "on now", "onset on", "on" })
        EXPECT_TRUE (BString (text).containsWord ("on")) << text;
    for (const char* text : { "onset", "", "o", "On", "\ton", "\u00E9on", "on1" })
        EXPECT_FALSE (BString (text).containsWord ("on")) << text;
    EXPECT_FALSE (BString ("a b").containsWord (""));

    for (const char* text : { "--Help", "-help", "/HELP" })
        EXPECT_TRUE (BString (text).isOption ("help")) << text;
    for (const char* text : { "help", "---help", "--help1", "-", "" })
        EXPECT_FALSE (BString (text).isOption ("help")) << text;
}

TEST (BStringSearch, TakesTokens)
{
    const BString text ("a,,b");
    int pos = 0;
    for (const char* expected : { "a", "", "b" })
        EXPECT_EQ (text.nextToken (&pos, ','), expected);
    EXPECT_EQ (text.nextToken (&pos, ','), "");
    EXPECT_EQ (pos, 4);
    pos = -1;
    EXPECT_EQ (text.nextToken (&pos, ','), "");
    EXPECT_EQ (pos, 4);
}

TEST (BStringSearch, EditsCopies)
{
    const std::pair<BString, const char*> cases[] = {
        { BString ("aXbxc").replaceAll ("x", "--"), "aXb--c" },
        { BString ("aXbx").replaceAll ("x", "--", true), "a--b--" },
        { BString ("aaa").replaceAll ("aa", "a"), "aa" },
        { BString ("abc").replaceAll ("", "x"), "abc" },
        { BString ("a-b-c").replaceFirst ("-", ""), "ab-c" },
        { BString ("abc").replaceFirst ("", "x"), "abc" },
        { BString (" \t a b\r\n").trim(), "a b" },
        { BString ("\u00A0x").trim(), "\u00A0x" },
        { BString (" \n").trim(), "" },
        { BString ("a b").quoted(), "\"a b\"" },
        { BString ("\"x").quoted(), "\"x\"" },
        { BString ("x\"").quoted(), "\"x\"" },
        { BString ("\"x\"").quoted(), "\"x\"" },
        { BString ("").quoted(), "\"\"" },
        { BString ("  'x'  ").unquoted(), "x" },
        { BString ("\"\"x\"\"").unquoted(), "\"x\"" },
        { BString (" 'x\"").unquoted(), "'x\"" },
        { BString ("'").unquoted(), "'" },
        { BString ("a.Txt").withoutSuffix (".txt", true), "a" },
        { BString ("a.Txt").withoutSuffix (".txt"), "a.Txt" },
        { BString ("aZ\u00C9").lowerCase(), "az\u00C9" },
        { BString ("az\u00E9").upperCase(), "AZ\u00E9" },
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ (text, expected);
}

TEST (BStringSearch, DecodesEscapes)
{
    const std::pair<const char*, std::string> cases[] = {
        { R"(a\n\\\q\")", "a\n\\q\"" },
        { R"(\x41\x 4\x4 z)", "A\x04\x04z" },
        { R"(\x4)", "x4" },
        { R"(\x4g)", "x4g" },
        { R"(a\)", "a" },
        { R"(\0b\x00)", std::string ("\0b\0", 3) },
    };
    uint8_t bytes[16];
    for (const auto& [text, expected] : cases)
        EXPECT_EQ (std::string (bytes, bytes + BString (text).unescape (bytes, sizeof bytes)), expected)
            << text;
    EXPECT_EQ (BString (R"(\0b\x00)").unescape (bytes, sizeof bytes, true), 1);
    EXPECT_EQ (BString ("abc").unescape (bytes, 2), 2);
}

TEST (BStringSearch, SortsNumbersByValue)
{
    const std::vector<BString> order = { "",
                                         "9 apples",
                                         "10 apples",
                                         "p",
                                         "p1",
                                         "p02",
                                         "p2-1",
                                         "p9",
                                         "p2000000000",
                                         "p4000000000",
                                         "p123456789012",
                                         "p123456789013",
                                         "p1234567890123456789012",
                                         "pa" };
    std::vector<BString> shuffled = order;
    std::shuffle (shuffled.begin(), shuffled.end(), std::mt19937 (1));
    std::sort (shuffled.begin(), shuffled.end(), [] (auto& a, auto& b) { return a.compareNatural (b) < 0; });
    EXPECT_EQ (shuffled, order);
    for (size_t i = 0; i < order.size(); ++i)
        for (size_t k = 0; k < order.size(); ++k)
            EXPECT_EQ (order[i].compareNatural (order[k]), i < k   ? -1
                                                           : i > k ? 1
                                                                   : 0)
                << order[i] << ", " << order[k];

    EXPECT_EQ (BString ("abc 1").compareNatural ("ABC 01", true), 0);
    EXPECT_EQ (BString ("abc").compareNatural ("ABC"), 1);
}
