#include "foundation/ChangeNotice.h"

#include <gtest/gtest.h>
#include <optional>
#include <thread>
#include <vector>

using namespace Tarv;

TEST (ChangeNotice, TellsAtOnceOrAtTheEndOfTheOutermostBatch)
{
    int told = 0;
    ChangeNotice notice ([&] { ++told; });
    notice.changed();
    EXPECT_EQ (told, 1);
    {
        const ChangeNotice::Batch outer (notice);
        {
            const ChangeNotice::Batch inner (notice);
            notice.changed();
            notice.changed();
        }
        EXPECT_EQ (told, 1);
    }
    EXPECT_EQ (told, 2);
    {
        const ChangeNotice::Batch unused (notice);
    }
    EXPECT_EQ (told, 2);
}

TEST (ChangeNotice, ItsFunctionMayReportChanges)
{
    int told = 0;
    std::optional<ChangeNotice> notice;
    notice.emplace (
        [&]
        {
            const ChangeNotice::Batch batch (*notice);
            if (++told < 3)
                notice->changed();
        });
    notice->changed();
    EXPECT_EQ (told, 3);
}

// Each change has a number. After changed() has returned on all threads, the listener must know the last
// number.
TEST (ChangeNotice, ForgetsNoChangeAmongThreads)
{
    std::atomic<int> made{ 0 }, known{ 0 };
    ChangeNotice notice (
        [&]
        {
            const int now = made;
            int before = known;
            while (before < now && ! known.compare_exchange_weak (before, now))
            {
            }
        });

    for (int round = 0; round < 200; ++round)
    {
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; ++i)
            threads.emplace_back (
                [&]
                {
                    for (int change = 0; change < 20; ++change)
                    {
                        const ChangeNotice::Batch batch (notice);
                        ++made;
                        notice.changed();
                    }
                    ++made;
                    notice.changed();
                });
        for (auto& thread : threads)
            thread.join();
        ASSERT_EQ (known, made);
    }
}
