// ctest: address-only
#include "gui/toolkit/panels/RowList.h"

#include "gui/toolkit/panels/ComponentWithNewOrDeletedAnimations.h"
#include "gui/toolkit/panels/DelayedRebuild.h"
#include "support/GuiTest.h"

#include <gmock/gmock.h>
#include <thread>

using support::runUntil;
using testing::ElementsAre;

namespace
{

struct Thing
{
    int key;
    int rank;
};

struct Row : ComponentWithNewOrDeletedAnimations
{
    explicit Row (const Thing& thing) : shown (thing) { setSize (0, 10); }

    bool shows (const Thing& thing) const { return thing.key == shown.key; }

    void refresh (const Thing& thing) { shown = thing; }

    void rowDeleteFinished() override { finished = true; }

    Thing shown;
    inline static bool finished = false;
};

struct Page : juce::Component
{
    Page()
    {
        setSize (100, 100);
        addToDesktop (0);
        setVisible (true);
    }

    void update (const std::vector<Thing>& things, bool animated = true)
    {
        rows.update (
            things, animated, [] (const Thing& thing) { return std::make_unique<Row> (thing); },
            [] (const Row& a, const Row& b) { return a.shown.rank < b.shown.rank; });
        rows.dropGone();
        height = rows.stack (0, 100);
    }

    std::vector<int> keys() const
    {
        std::vector<int> result;
        for (const auto& row : rows.getRows())
            result.push_back (row->shown.key);
        return result;
    }

    RowList<Row> rows{ *this };
    int height = 0;
};

} // namespace

TEST (RowList, keepsFadingRowsInTheirPlacesUntilTheyHaveGone)
{
    Page page;
    page.update ({ { 1, 10 }, { 2, 20 }, { 3, 30 } }, false);
    auto* first = page.rows.getRows().front().get();

    page.update ({ { 3, 5 }, { 1, 10 } });
    EXPECT_THAT (page.keys(), ElementsAre (3, 1, 2));
    EXPECT_EQ (page.rows.getRows()[1].get(), first);
    EXPECT_EQ (page.height, 30);
    ASSERT_TRUE (runUntil ([&] { return page.rows.getRows().back()->getAlpha() < 1; }));

    page.update ({ { 3, 5 }, { 1, 10 }, { 2, 20 } }); // The thing is back, with a new row.
    EXPECT_THAT (page.keys(), ElementsAre (3, 1, 2, 2));
    EXPECT_TRUE (page.rows.getRows().back()->isVisible());

    ASSERT_TRUE (runUntil ([] { return Row::finished; }));
    page.update ({ { 3, 5 }, { 1, 10 }, { 2, 20 } });
    EXPECT_THAT (page.keys(), ElementsAre (3, 1, 2));
    EXPECT_EQ (page.height, 30);

    page.update ({ { 1, 10 } }, false);
    EXPECT_THAT (page.keys(), ElementsAre (1));
}

TEST (DelayedRebuild, makesOneRebuildOfManyRequests)
{
    for (const auto kind : { DelayedRebuild::Delay::startsAnew, DelayedRebuild::Delay::runsOn })
    {
        int rebuilds = 0;
        DelayedRebuild rebuild ([&] { ++rebuilds; }, 50, kind);
        std::thread (
            [&]
            {
                for (int i = 0; i < 100; ++i)
                    rebuild.request();
            })
            .join();
        EXPECT_EQ (rebuilds, 0);
        ASSERT_TRUE (runUntil ([&] { return rebuilds > 0; }));
        rebuild.requestNow();
        ASSERT_TRUE (runUntil ([&] { return rebuilds > 1; }));
        EXPECT_EQ (rebuilds, 2);
    }
}
