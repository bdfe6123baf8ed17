#include "foundation/BLinkedLists.h"

#include "foundation/BCircularBuffer.h"

#include <gmock/gmock.h>
#include <string>

using namespace Tarv;

namespace
{
struct Letter
{
    char name;
    int rank;
    Letter* next = nullptr;

    bool operator<(const Letter& other) const { return rank < other.rank; }
};

template <typename List>
std::string passThrough()
{
    Letter letters[] = { { 'a', 2 }, { 'b', 1 }, { 'c', 2 }, { 'd', 3 } };
    List list;
    list.add (&letters[0]);
    std::string order (1, list.take()->name);
    for (auto& letter : letters)
        list.add (&letter);
    while (const auto* letter = list.take())
        order += letter->name;
    return order;
}
} // namespace

TEST (BLinkedLists, GiveBackInTheirOrder)
{
    EXPECT_EQ (passThrough<BLinkedListSorted<Letter*>>(), "abacd");
    EXPECT_EQ (passThrough<BLinkedListQueue<Letter*>>(), "aabcd");
    EXPECT_EQ (passThrough<BLinkedListStack<Letter*>>(), "adcba");
}

TEST (BCircularBuffer, PassesBytesOnAroundItsEnd)
{
    BCircularBuffer ring (5);
    std::string in, out;
    char next = 'a';
    for (int i = 0; i < 20; ++i)
    {
        const char bytes[] = { next, static_cast<char> (next + 1), static_cast<char> (next + 2) };
        const int written = ring.write (bytes, 3);
        in.append (bytes, static_cast<size_t> (written));
        next = static_cast<char> (next + written);

        char taken[2];
        out.append (taken, static_cast<size_t> (ring.read (taken, 2)));
    }
    EXPECT_EQ (ring.getUsed(), static_cast<int> (in.size() - out.size()));
    EXPECT_EQ (out, in.substr (0, out.size()));
    EXPECT_EQ (out.size(), 40u);
    EXPECT_EQ (ring.write (nullptr, 0), 0);
}
