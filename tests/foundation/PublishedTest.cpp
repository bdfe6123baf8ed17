#include "foundation/Published.h"

#include "support/Repeating.h"

#include <atomic>
#include <gmock/gmock.h>
#include <memory>

using namespace Tarv;

TEST (Published, ReadersGetWholeValues)
{
    using Pair = std::pair<int, int>;
    Published<Pair> published (std::make_shared<Pair> (0, 0));
    std::atomic<int> torn{ 0 };
    const auto read = [&]
    {
        const auto value = published.get();
        torn += value->first != value->second;
    };
    {
        const support::Repeating readers[] = { read, read, read };
        for (int i = 1; i <= 5000; ++i)
            published.set (std::make_shared<Pair> (i, i));
    }
    EXPECT_EQ (torn, 0);
    EXPECT_EQ (published.get()->first, 5000);
}

TEST (Published, TheEndOfAValueMayUseIt)
{
    Published<int> published;
    int seenAtEnd = 0;
    published.set (std::shared_ptr<const int> (new int (1),
                                               [&] (const int* value)
                                               {
                                                   seenAtEnd = *published.get();
                                                   delete value;
                                               }));
    published.set (std::make_shared<int> (2));
    EXPECT_EQ (seenAtEnd, 2);
}
