#include "foundation/BMap.h"

#include "foundation/BString.h"

#include <gmock/gmock.h>
#include <string>

using namespace Tarv;

namespace
{
std::string describe (BMap<BString, int>& map)
{
    std::string text;
    BMap<BString, int>::Iterator walk (map);
    for (auto* element = walk.current(); element != nullptr; element = walk.next())
        text += std::string (element->key.c_str()) + std::to_string (element->value) + " ";
    return text;
}
} // namespace

TEST (BMap, KeepsItsKeysInTheOrderOfTheirBytes)
{
    BMap<BString, int> map;
    for (const char* key : { "\xC3\xA9", "b", "", "a", "B", "\x7F", "ab", "a" })
        ++map[key];
    EXPECT_EQ (describe (map), "1 B1 a2 ab1 b1 \x7F"
                               "1 \xC3\xA9"
                               "1 ");

    const auto copy = map;
    EXPECT_TRUE (map.remove ("b"));
    EXPECT_FALSE (map.remove ("b"));
    EXPECT_FALSE (map.removeElement (nullptr));
    while (const auto* element = map.findByValue (1))
        map.removeElement (element);
    EXPECT_EQ (describe (map), "a2 ");

    map.assign (copy);
    EXPECT_EQ (map.size(), 7);
    EXPECT_EQ (map.find ("ab")->value, 1);
    EXPECT_EQ (map.find ("abc"), nullptr);
}

TEST (BMap, TellsNewElementsFromOldOnes)
{
    BMap<int, BString> map;
    bool isNew = false;
    auto* const element = map.findOrInsert (5, &isNew);
    EXPECT_TRUE (isNew);
    element->value = "five";
    for (int i = 0; i < 1000; ++i)
        map.findOrInsert (i);
    EXPECT_EQ (map.findOrInsert (5, &isNew), element) << "elements stay where they are";
    EXPECT_FALSE (isNew);
    EXPECT_EQ (element->value, "five");
}
