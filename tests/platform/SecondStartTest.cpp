#include "platform/second_start.h"
#include "support/EventQueue.h"

#include <chrono>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <gmock/gmock.h>
#include <memory>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

using platform::HandOver;
using platform::handOverCommandLine;
using platform::watchSecondStarts;
using Start = std::shared_ptr<platform::SecondStart>;
using TypedCommands = std::vector<std::string>;

namespace
{

// Starts another process, which exits with the result of the function.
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

// Lets one process wait for another one.
class Signal
{
public:
    Signal() { EXPECT_EQ (pipe (ends), 0); }

    ~Signal()
    {
        for (const int end : ends)
            close (end);
    }

    Signal (const Signal&) = delete;
    Signal& operator= (const Signal&) = delete;

    bool give() const { return write (ends[1], "x", 1) == 1; }

    bool await() const
    {
        char byte = 0;
        return read (ends[0], &byte, 1) == 1;
    }

private:
    int ends[2] = {};
};

HandOver::Result handOver (const TypedCommands& words)
{
    return handOverCommandLine (words).result;
}

// When the program starts, it can't create a socket beside its settings. `mend` may change that later.
void expectFoundWithout (const std::string& home, const std::function<void()>& mend)
{
    const std::string usual = getenv ("HOME");
    setenv ("HOME", home.c_str(), 1);
    const Signal ready, seen;
    const auto running = startProcess (
        [&]
        {
            const bool isSeen = watchSecondStarts (
                                    [] (const Start& start)
                                    {
                                        start->end (0);
                                        return true;
                                    })
                                && ready.give() && seen.await();
            watchSecondStarts (nullptr);
            return isSeen ? 0 : 1;
        });
    ASSERT_TRUE (ready.await());
    mend();
    EXPECT_EQ (handOver ({ "word" }), HandOver::taken);
    setenv ("HOME", usual.c_str(), 1);
    EXPECT_EQ (handOver ({ "word" }), HandOver::noProgram); // The program with these settings isn't running.
    ASSERT_TRUE (seen.give());
    EXPECT_EQ (waitForEnd (running), 0);
}

// These tests must be the first ones, because the others start threads.

TEST (SecondStart, findsAProgramWhoseDiskWasMendedMeanwhile)
{
    const auto home = getenv ("HOME") + std::string ("/other"), settings = home + "/.config/Tarv";
    std::filesystem::create_directories (home + "/.config");
    std::ofstream (settings) << "no folder";
    expectFoundWithout (home,
                        [&]
                        {
                            std::filesystem::remove (settings);
                            std::filesystem::create_directory (settings);
                        });
}

// Some network drives can't hold sockets. Here a folder stands where the socket would be created.
TEST (SecondStart, findsAProgramWhoseDriveHoldsNoSockets)
{
    std::string computer;
    std::ifstream ("/etc/machine-id") >> computer;
    const auto home = getenv ("HOME") + std::string ("/drive");
    std::filesystem::create_directories (home + "/.config/Tarv/running-" + std::to_string (geteuid()) + "-"
                                         + computer.substr (0, 8) + ".next/full");
    expectFoundWithout (home, [] {});
}

// The program is paused, as with Ctrl-Z, or busy. When it continues, the second start has given up long ago.
TEST (SecondStart, givesUpAProgramThatDoesNotAnswer)
{
    for (const bool isPaused : { true, false })
    {
        const Signal ready, isFree;
        const auto running = startProcess (
            [&]
            {
                support::EventQueue events;
                watchSecondStarts (
                    [&] (const Start& start)
                    {
                        events.add (isFree.await() && ! start->isWaiting() ? "has gone" : "waits");
                        return true;
                    });
                const auto isTold = ready.give();
                const auto event = events.next();
                return isTold && event == "has gone" ? 0 : 1;
            });
        ASSERT_TRUE (ready.await());
        if (isPaused)
        {
            kill (running, SIGSTOP);
            waitpid (running, nullptr, WUNTRACED); // until it has stopped
        }
        const auto begin = std::chrono::steady_clock::now();
        const auto answer = handOverCommandLine ({ "word" });
        EXPECT_EQ (answer.result, isPaused ? HandOver::isPaused : HandOver::noAnswer);
        EXPECT_EQ (answer.wayToGoOn, isPaused ? "kill -CONT " + std::to_string (running) : "");
        EXPECT_LT (std::chrono::steady_clock::now() - begin, std::chrono::seconds (isPaused ? 3 : 13));
        kill (running, SIGCONT);
        EXPECT_TRUE (isFree.give());
        EXPECT_EQ (WEXITSTATUS (waitForEnd (running)), 0);
    }
}

TEST (SecondStart, waitsForTheEndOfAProgramThatTakesNoWordsAnyMore)
{
    const Signal ready, seen;
    const auto running = startProcess (
        [&]
        {
            watchSecondStarts (
                [] (const Start& start)
                {
                    start->end (0);
                    return start->words.front() != "end";
                });
            const bool isSeen = ready.give() && seen.await();
            usleep (10500000); // as if it hangs at its end
            watchSecondStarts (nullptr);
            return isSeen ? 0 : 1;
        });
    ASSERT_TRUE (ready.await());
    EXPECT_FALSE (watchSecondStarts ([] (const Start&) { return true; }));
    EXPECT_EQ (handOver ({ "word" }), HandOver::taken);
    EXPECT_EQ (handOver ({ "end" }), HandOver::taken);
    ASSERT_TRUE (seen.give());
    EXPECT_EQ (handOver ({ "word" }), HandOver::noProgram);
    EXPECT_TRUE (watchSecondStarts ([] (const Start&) { return true; }));
    watchSecondStarts (nullptr);
    EXPECT_EQ (waitForEnd (running), 0);
}

TEST (SecondStart, getsItsAnswer)
{
    ASSERT_TRUE (watchSecondStarts (
        [] (const Start& start)
        {
            start->say ("in " + start->folder);
            start->say ("");
            start->say (std::string (10000, 'x'));
            if (start->words.front() == "good")
                start->end ('\n');
            return true;
        }));
    for (const auto& [word, code] : { std::pair ("good", 10), std::pair ("dropped", 1) })
    {
        std::vector<std::string> lines;
        const auto result =
            handOverCommandLine ({ word }, [&] (std::string_view line) { lines.emplace_back (line); });
        EXPECT_EQ (result.result, HandOver::taken);
        EXPECT_EQ (result.code, code);
        EXPECT_THAT (lines, testing::ElementsAre ("in " + std::filesystem::current_path().string(), "",
                                                  std::string (10000, 'x')));
    }
    watchSecondStarts (nullptr);
}

// The answer is longer than the system's buffers, like that of "-list" with many ports. A slow reader gets
// all of it, too.
TEST (SecondStart, getsAllOfALongAnswer)
{
    constexpr int count = 20000;
    ASSERT_TRUE (watchSecondStarts (
        [] (const Start& start)
        {
            for (int i = 0; i < count; ++i)
                start->say (std::to_string (i));
            start->end (3);
            return true;
        }));
    int next = 0;
    const auto result =
        handOverCommandLine ({ "word" },
                             [&] (std::string_view line)
                             {
                                 EXPECT_EQ (line, std::to_string (next));
                                 if (next++ == 0)
                                     std::this_thread::sleep_for (std::chrono::milliseconds (100));
                             });
    EXPECT_EQ (next, count);
    EXPECT_EQ (result.code, 3);
    watchSecondStarts (nullptr);
}

TEST (SecondStart, handsItsWordsOver)
{
    const std::vector<TypedCommands> commandLines = { {},
                                                      { "-a", "", "two words", "\xC3\xBC\n" },
                                                      { "", "" } };
    support::EventQueue events;
    ASSERT_TRUE (watchSecondStarts (
        [&] (const Start& start)
        {
            std::string text;
            for (const auto& word : start->words)
                text += "<" + word + ">";
            events.add (text);
            start->end (0);
            return true;
        }));
    for (const auto& words : commandLines)
        EXPECT_EQ (handOver (words), HandOver::taken);
    EXPECT_EQ (handOver ({ std::string (1000000, 'x') }), HandOver::taken);
    EXPECT_EQ (events.next(), "");
    EXPECT_EQ (events.next(), "<-a><><two words><\xC3\xBC\n>");
    EXPECT_EQ (events.next(), "<><>");
    EXPECT_EQ (events.next().size(), 1000002u);

    // Another user of this computer can neither send commands nor disturb. Only root can test this.
    const auto stranger =
        startProcess ([] { return seteuid (65534) != 0 || handOver ({}) == HandOver::noProgram; });
    EXPECT_EQ (WEXITSTATUS (waitForEnd (stranger)), 1);
    EXPECT_EQ (handOver ({ "mine" }), HandOver::taken);
    EXPECT_EQ (events.next(), "<mine>");

    // Another home folder has its own running program.
    const std::string home = getenv ("HOME");
    setenv ("HOME", "/elsewhere", 1);
    EXPECT_EQ (handOver ({ "word" }), HandOver::noProgram);
    setenv ("HOME", home.c_str(), 1);
    watchSecondStarts (nullptr);
}

} // namespace
