#include "foundation/BStringList.h"

#include "foundation/BInputStream.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <string>

using Tarv::BString;
using Tarv::BStringList;

namespace
{

// Returns "a|b|" for the elements a and b.
std::string show (BStringList list)
{
    list.separator = "|";
    return list.join().c_str();
}

BStringList listOf (std::initializer_list<BString> elements)
{
    BStringList list;
    list.list = elements;
    return list;
}

class BrokenStream : public Tarv::BInputStream
{
public:
    int read (void* buffer, int) override
    {
        if (done)
            return -1;
        done = true;
        static_cast<char*> (buffer)[0] = 'x';
        return 1;
    }

    int available() override { return 0; }

private:
    bool done = false;
};

} // namespace

TEST (BStringList, SplitsLinesWhereverTheTextIsCut)
{
    const std::pair<std::string, const char*> cases[] = {
        { "a\r\n\rb\n", "a||b|" }, { "\n\n\r\r\nx", "||||x|" }, { "one line", "one line|" }, { "", "" },
        { "\r\n", "|" },
    };
    for (const auto& [text, lines] : cases)
    {
        BStringList list;
        list.split (text);
        EXPECT_EQ (show (list), lines);
        for (size_t first = 0; first <= text.size(); ++first)
            for (size_t second = first; second <= text.size(); ++second)
            {
                list.list.clear();
                char state = 0;
                list.addLines (text.data(), static_cast<int> (first), &state);
                list.addLines (text.data() + first, static_cast<int> (second - first), &state);
                list.addLines (text.data() + second, static_cast<int> (text.size() - second), &state);
                EXPECT_EQ (show (list), lines) << text << " cut at " << first << " and " << second;
            }

        std::string large;
        std::string expected;
        for (int i = 0; i < 3000; ++i)
        {
            large += text + "\n";
            expected += lines;
            if (text.empty() || text.back() == '\n')
                expected += "|";
        }
        Tarv::BMemInputStream stream (large.data(), static_cast<int> (large.size()));
        EXPECT_TRUE (list.readLines (stream));
        EXPECT_EQ (show (list), expected);
    }

    BStringList list;
    char state = 'x';
    list.addLines ("new", -1, &state);
    EXPECT_EQ (show (list), "new|");
    BrokenStream broken;
    EXPECT_FALSE (list.readLines (broken));
    EXPECT_EQ (show (list), "x|");
}

TEST (BStringList, SplitsCommandLines)
{
    const std::pair<const char*, const char*> cases[] = {
        { "run  \"my file.txt\" -v", "run|my file.txt|-v|" },
        { "a\"b c\"d", "ab cd|" },
        { "\"\" x\t\\\"y z", "x|\\y z|" },
        { "", "" },
    };
    for (const auto& [text, arguments] : cases)
    {
        BStringList list = listOf ({ "old" });
        list.splitCommandLine (text);
        EXPECT_EQ (show (list), arguments) << text;
    }
}

TEST (BStringList, KeepsItsSeparator)
{
    BStringList list = listOf ({ "x" });
    list.separator = ", ";
    EXPECT_EQ (list.join(), "x, ");
    EXPECT_EQ (BStringList (list).join(), "x\n");
    list = listOf ({ "a", "b" });
    EXPECT_EQ (list.join(), "a, b, ");
    const BStringList& same = list;
    list = same;
    EXPECT_EQ (list.join(), "a, b, ");
}

TEST (BStringList, FindsRemovesAndSorts)
{
    BStringList list = listOf ({ "a", "", "B", "" });
    EXPECT_TRUE (list.contains ("b"));
    EXPECT_FALSE (list.contains ("c"));
    EXPECT_EQ (list.removeEmpty(), 2);
    EXPECT_EQ (list.removeEmpty(), 0);
    EXPECT_EQ (show (list), "a|B|");
    std::sort (list.list.begin(), list.list.end(),
               [] (auto& a, auto& b) { return BStringList::compare (a, b) < 0; });
    EXPECT_EQ (show (list), "B|a|");
    EXPECT_EQ (BStringList::compareIgnoreCase ("a", "B"), -1);
}
