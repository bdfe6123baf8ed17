#include "app/tray/NoticeText.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

using Tarv::BString;
using Tr::NoticeText;

namespace
{

struct Notice
{
    const char *text, *key;
    int64_t time;
    const char* shown; // null: nothing new
};

void expectNotices (NoticeText notices, const std::vector<Notice>& steps, bool areDelivered = true)
{
    for (const auto& [text, key, time, shown] : steps)
    {
        const auto result = notices.add (text, key, time);
        const auto expected = shown != nullptr ? std::optional<BString> (shown) : std::nullopt;
        EXPECT_EQ (result, expected) << text << ' ' << key;
        notices.setDelivered (areDelivered);
    }
}

} // namespace

TEST (NoticeText, gathersLinesOnDesktopsWithOneNotice)
{
    expectNotices ({ 6, 2 }, { { "A", "A", 1000, "A" },
                               { " B\n", "B", 2000, "A\nB" },
                               { "A", "A", 3000, "B\nA" },
                               { "", "B", 4000, "A" },
                               { "C", "C", 13999, "A\nC" },
                               { "D", "D", 23999, "D" },
                               { "", "", 24000, "" } });
}

TEST (NoticeText, standsAloneOnOthers)
{
    expectNotices ({ 6, 3 },
                   { { "A", "A", 1000, "A" }, { "B", "B", 1001, "B" }, { "", "B", 1002, nullptr } });
    expectNotices ({ 10, 0 }, { { "A", "A", 1000, "A" }, { "B", "B", 1001, "A\nB" } }, false);
}

TEST (NoticeText, isCutBetweenCharacters)
{
    EXPECT_EQ (Tr::cutToUnits ("abc", 3), BString ("abc"));
    EXPECT_EQ (Tr::cutToUnits ("aé€", 2), BString ("aé"));
    EXPECT_EQ (Tr::cutToUnits ("a🎹b", 2), BString ("a"));
    EXPECT_EQ (Tr::cutToUnits ("a🎹b", 3), BString ("a🎹"));
    EXPECT_EQ (NoticeText (10, 0).add (BString (std::string (300, 'x')), "x", 0)->length(), 255);
}
