#include "foundation/BMemBlock.h"

#include <climits>
#include <gmock/gmock.h>
#include <string>

using namespace Tarv;

TEST (BMemBlock, GrowsInSteps)
{
    const std::string text (100, 'x');
    BMemBlock block;
    EXPECT_TRUE (block.append (text.data(), 10));
    EXPECT_EQ (block.capacity(), 64);
    EXPECT_TRUE (block.append (text.data(), 100));
    EXPECT_EQ (block.capacity(), 110);
    EXPECT_TRUE (block.append (nullptr, 5));
    EXPECT_TRUE (block.append (text.data(), -1));
    EXPECT_EQ (block.size(), 110);

    EXPECT_TRUE (block.setSize (200));
    EXPECT_EQ (block.capacity(), 200);
    EXPECT_EQ (block.data()[109], 'x');
    EXPECT_TRUE (block.setSize (-1));
    EXPECT_TRUE (block.isEmpty());
}

TEST (BMemBlock, StaysAsItWasWithoutMemory)
{
    BMemBlock block;
    block.append ("abc", 3);
    EXPECT_FALSE (block.append ("abc", INT_MAX));
    EXPECT_EQ (block.size(), 3);
    EXPECT_EQ (block.data()[2], 'c');
}
