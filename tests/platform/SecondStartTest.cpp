#include "platform/second_start.h"
#include "support/EventQueue.h"

#include <cstdlib>
#include <gmock/gmock.h>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

using platform::handOverCommandLine;
using platform::watchSecondStarts;
using Words = std::vector<std::string>;

namespace
{

// Another process, which ends with the result of the function.
template <typename Function>
pid_t startProcess (Function&& function)
{
    const auto process = fork();
    if (process == 0)
        _exit (function());
    return process;
}

int waitForEnd (pid_t process)
{
    int status = 0;
    waitpid (process, &status, 0);
    return status;
}

// The first test, as the others start threads.
TEST (SecondStart, waitsForTheEndOfAProgramThatTakesNoWordsAnyMore)
{
    int ready[2], seen[2];
    ASSERT_EQ (pipe (ready), 0);
    ASSERT_EQ (pipe (seen), 0);
    const auto running = startProcess (
        [&]
        {
            watchSecondStarts ([] (const Words& words) { return words.front() != "end"; });
            char byte = 0;
            const bool isSeen = write (ready[1], "x", 1) == 1 && read (seen[0], &byte, 1) == 1;
            usleep (200000);
            watchSecondStarts (nullptr);
            return isSeen ? 0 : 1;
        });
    char byte = 0;
    ASSERT_EQ (read (ready[0], &byte, 1), 1);
    EXPECT_FALSE (watchSecondStarts ([] (const Words&) { return true; }));
    EXPECT_TRUE (handOverCommandLine ({ "word" }));
    EXPECT_TRUE (handOverCommandLine ({ "end" }));
    ASSERT_EQ (write (seen[1], "x", 1), 1);
    EXPECT_FALSE (handOverCommandLine ({ "word" }));
    EXPECT_TRUE (watchSecondStarts ([] (const Words&) { return true; }));
    watchSecondStarts (nullptr);
    EXPECT_EQ (waitForEnd (running), 0);
}

TEST (SecondStart, handsItsWordsOver)
{
    const std::vector<Words> commandLines = { {}, { "-a", "", "two words", "\xC3\xBC\n" }, { "", "" } };
    support::EventQueue events;
    ASSERT_TRUE (watchSecondStarts (
        [&] (const Words& words)
        {
            std::string text;
            for (const auto& word : words)
                text += "<" + word + ">";
            events.add (text);
            return true;
        }));
    for (const auto& words : commandLines)
        EXPECT_TRUE (handOverCommandLine (words));
    EXPECT_TRUE (handOverCommandLine ({ std::string (1000000, 'x') }));
    EXPECT_EQ (events.next(), "");
    EXPECT_EQ (events.next(), "<-a><><two words><\xC3\xBC\n>");
    EXPECT_EQ (events.next(), "<><>");
    EXPECT_EQ (events.next().size(), 1000002u);

    // Only the same user: another one neither gets through nor disturbs. Takes root to try.
    if (geteuid() == 0)
    {
        const auto stranger =
            startProcess ([] { return seteuid (65534) == 0 && ! handOverCommandLine ({}); });
        EXPECT_EQ (WEXITSTATUS (waitForEnd (stranger)), 1);
        EXPECT_TRUE (handOverCommandLine ({ "mine" }));
        EXPECT_EQ (events.next(), "<mine>");
    }

    // Another home has a program of its own.
    const std::string home = getenv ("HOME");
    setenv ("HOME", "/elsewhere", 1);
    EXPECT_FALSE (handOverCommandLine ({ "word" }));
    setenv ("HOME", home.c_str(), 1);
    watchSecondStarts (nullptr);
}

} // namespace
