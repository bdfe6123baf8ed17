#include "foundation/Published.h"

#include <atomic>
#include <gmock/gmock.h>
#include <memory>
#include <thread>
#include <vector>

using namespace Tarv;

TEST (Published, ReadersGetWholeValues)
{
    using Pair = std::pair<int, int>;
    Published<Pair> published (std::make_shared<Pair> (0, 0));
    std::atomic<bool> done{ false };
    std::atomic<int> torn{ 0 };

    std::vector<std::thread> readers;
    for (int i = 0; i < 3; ++i)
        readers.emplace_back (
            [&]
            {
                while (! done)
                {
                    const auto value = published.get();
                    torn += value->first != value->second;
                }
            });
    for (int i = 1; i <= 5000; ++i)
        published.set (std::make_shared<Pair> (i, i));
    done = true;
    for (auto& reader : readers)
        reader.join();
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
