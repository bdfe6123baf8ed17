#include "netmidi/PeerQuestion.h"

#include "netmidi/WrongGuesses.h"

#include <gtest/gtest.h>
#include <vector>

namespace Tr
{

TEST (PeerQuestion, tellsWhoANewcomerIs)
{
    struct Look
    {
        int64_t time, packets;
        Newcomer newcomer;
        int asked; // so far
    };

    const struct
    {
        const char* what;
        std::vector<Look> looks;
    } cases[] = {
        { "an answer in the same millisecond",
          { { 0, 7, Newcomer::isUnclear, 1 }, { 0, 8, Newcomer::isAnother, 1 } } },
        { "silence",
          { { 0, 7, Newcomer::isUnclear, 1 },
            { 100, 7, Newcomer::isUnclear, 1 },
            { 500, 7, Newcomer::isUnclear, 2 },
            { 999, 7, Newcomer::isUnclear, 3 },
            { 1000, 7, Newcomer::takesOver, 3 } } },
        { "a newcomer who takes his time is not let in for one lost question",
          { { 0, 7, Newcomer::isUnclear, 1 },
            { 10000, 7, Newcomer::isUnclear, 2 },
            { 20000, 7, Newcomer::takesOver, 2 } } },
        { "an answer holds for 5 seconds",
          { { 0, 7, Newcomer::isUnclear, 1 },
            { 500, 8, Newcomer::isAnother, 1 },
            { 5500, 8, Newcomer::isAnother, 1 },
            { 5501, 8, Newcomer::isUnclear, 2 },
            { 6000, 8, Newcomer::isUnclear, 3 },
            { 6600, 8, Newcomer::takesOver, 3 } } },
        { "an old packet is no answer",
          { { 0, 7, Newcomer::isUnclear, 1 },
            { 60000, 9, Newcomer::isUnclear, 2 },
            { 60500, 9, Newcomer::isUnclear, 3 },
            { 61000, 9, Newcomer::takesOver, 3 } } },
    };

    for (const auto& [what, looks] : cases)
    {
        PeerQuestion question;
        int asked = 0;
        for (const auto& [time, packets, newcomer, askedSoFar] : looks)
        {
            EXPECT_EQ (question.judge (time, packets, [&] { ++asked; }), newcomer) << what << time;
            EXPECT_EQ (asked, askedSoFar) << what << time;
        }
    }
}

TEST (WrongGuesses, makeTheirComputerWait)
{
    const Tarv::BNetAddress guesser (0x0A000001, 5000), otherPort (0x0A000001, 5001),
        neighbour (0x0A000002, 5000);
    WrongGuesses guesses;
    EXPECT_FALSE (guesses.accept (guesser, false, 1000));
    EXPECT_FALSE (guesses.accept (otherPort, true, 1500));
    EXPECT_TRUE (guesses.accept (neighbour, true, 1500));
    EXPECT_TRUE (guesses.accept (guesser, true, 2000));
}

} // namespace Tr
