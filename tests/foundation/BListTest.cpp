#include "foundation/BList.h"

#include "foundation/BOwnedList.h"
#include "foundation/BString.h"

#include <functional>
#include <gmock/gmock.h>
#include <string>
#include <vector>

using namespace Tarv;
using testing::ElementsAre;

TEST (BList, AddsAnElementOfItsOwnWhileItGrows)
{
    BList<BString> list;
    list.add ("first");
    for (int i = 1; i < 100; ++i)
    {
        list.add (list[0]);
        EXPECT_EQ (list[i], "first");
    }
}

TEST (BList, RemovesAtMostWhatIsThere)
{
    struct Case
    {
        int index, n;
        bool result;
        std::vector<int> left;
    };

    const Case cases[] = { { 2, 10, true, { 0, 1 } },          { 1, 2, true, { 0, 3, 4 } },
                           { 5, 1, false, { 0, 1, 2, 3, 4 } }, { -1, 1, false, { 0, 1, 2, 3, 4 } },
                           { 0, 0, true, { 0, 1, 2, 3, 4 } },  { 0, -1, false, { 0, 1, 2, 3, 4 } } };
    for (const auto& [index, n, result, left] : cases)
    {
        BList<int> list{ 0, 1, 2, 3, 4 };
        EXPECT_EQ (list.removeAt (index, n), result) << index << ", " << n;
        EXPECT_EQ (std::vector<int> (list.begin(), list.end()), left) << index << ", " << n;
    }
}

TEST (BList, InsertsAndRemovesTexts)
{
    BList<BString> list;
    list.insertAt (7, "b");
    list.insertAt (-3, "a");
    list.insertAt (1, "B");
    list.add ("b");
    EXPECT_FALSE (list.addUnique ("B"));
    EXPECT_TRUE (list.remove ("b"));
    EXPECT_FALSE (list.remove ("A"));
    EXPECT_THAT (list, ElementsAre ("a", "B", "b"));
    EXPECT_TRUE (list.clear());
    EXPECT_FALSE (list.clear());
}

namespace
{
// Reports its destruction, and calls `atEnd` then.
class Thing
{
public:
    Thing (std::string& endedThings, char nameOfThing) : ended (endedThings), name (nameOfThing) {}

    ~Thing()
    {
        ended += name;
        if (atEnd)
            atEnd();
    }

    std::function<void()> atEnd;

private:
    std::string& ended;
    const char name;
};

class OwnedList : public testing::Test
{
protected:
    std::string ended;

    Thing* make (char name) { return new Thing (ended, name); }
};
} // namespace

TEST_F (OwnedList, EndsWhatLeavesIt)
{
    {
        BOwnedList<Thing*> list;
        for (const char name : { 'a', 'b', 'c', 'd', 'e', 'f' })
            list.add (make (name));
        list.set (1, make ('B'));
        EXPECT_EQ (ended, "b");
        list.set (0, list[0]);
        EXPECT_EQ (ended, "b") << "the same object again";
        list.removeAt (4, 5);
        EXPECT_EQ (ended, "bef");
        list.remove (list[2]);
        EXPECT_EQ (ended, "befc");

        auto* const taken = list.take (0);
        EXPECT_EQ (ended, "befc");
        delete taken;
    }
    EXPECT_EQ (ended, "befcaBd");
}

TEST_F (OwnedList, AnElementMayUseTheListAsItEnds)
{
    BOwnedList<Thing*> list;
    for (const char name : { 'a', 'b' })
    {
        list.add (make (name));
        list[list.size() - 1]->atEnd = [this, &list, name]
        { list.add (make (static_cast<char> (name - 32))); };
    }
    EXPECT_TRUE (list.clear());
    EXPECT_EQ (ended, "ab");
    EXPECT_EQ (list.size(), 2) << "only what was added meanwhile";
}
