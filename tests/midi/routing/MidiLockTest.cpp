#include "midi/routing/MidiLock.h"

#include <gmock/gmock.h>
#include <string>
#include <thread>
#include <vector>

using namespace Tr;

TEST (MidiLock, WhatComesUpInsideIsDoneWithoutTheLock)
{
    std::string done;
    const auto note = [&] (char mark)
    {
        MidiLock::afterwards (
            [&done, mark]
            {
                EXPECT_FALSE (MidiLock::isHeldByThisThread());
                done += mark;
            });
    };

    note ('a');
    EXPECT_EQ (done, "a");
    {
        const MidiLock outer;
        note ('b');
        [&] // clang reports a second scope in the same function as a mistake
        {
            const MidiLock inner;
            note ('c');
        }();
        MidiLock::afterwards (
            [&]
            {
                const MidiLock again;
                note ('d');
            });
        note ('e');
        EXPECT_EQ (done, "a");
    }
    EXPECT_EQ (done, "abcde");
}

TEST (MidiLock, KeepsOtherThreadsOut)
{
    int count = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back (
            [&]
            {
                for (int n = 0; n < 10000; ++n)
                {
                    const MidiLock outer;
                    [&]
                    {
                        const MidiLock inner;
                        ++count;
                    }();
                }
            });
    for (auto& thread : threads)
        thread.join();
    EXPECT_EQ (count, 40000);
}
