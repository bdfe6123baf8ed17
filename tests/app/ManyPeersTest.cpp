// ctest: timeout=600 address-only
#include "app/Computers.h"
#include "app/LightPeers.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <set>

// What one computer costs a hub hardly depends on who else is there. Only figures of one run are compared,
// and only the time that the processors gave the hub: so a busy computer matters little. The bounds leave
// room for chance; work that grows with the square of the peers is far above them.
using std::chrono::seconds;
using support::Computer;
using support::HostProcess;
using support::LightPeers;
using support::NetworkHosts;
using support::Words;
using Clock = std::chrono::steady_clock;

namespace
{

const bool isLong = std::getenv ("TARV_LONG_TEST") != nullptr;

class ManyPeers : public testing::Test
{
protected:
    struct Cost
    {
        Cost operator/ (int count) const { return { processor / count, time / count }; }

        double processor = 0, time = 0; // in seconds
    };

    void SetUp() override
    {
        if (const auto reason = NetworkHosts::whyMissing(); ! reason.empty())
            GTEST_SKIP() << reason;
        hosts.emplace (2);
        computer.emplace (*hosts, 0, seconds (60));
        peers = LightPeers::start (*hosts, 1, 0);
        watcher = computer->run (
            []
            {
                support::JackPeer jack ("watcher");
                for (std::string port; std::getline (std::cin, port);)
                {
                    while (! jack.waitForPort ("TarvNet:" + port))
                        ;
                    std::cout << "there" << std::endl;
                }
                return 0;
            });
    }

    void startHub (const Words& words)
    {
        hub = computer->start (words);
        ASSERT_TRUE (hub->waitForLine ("MIDIManager started.")) << hub->output();
        read();
    }

    // A full pipe would hold it up.
    void read()
    {
        reader.emplace (
            [this] (const std::stop_token& stop)
            {
                while (! stop.stop_requested())
                    hub->readLine (std::chrono::milliseconds (100));
            });
    }

    void endHub()
    {
        hub->send (SIGTERM);
        if (! reader)
            read();
        EXPECT_EQ (hub->wait (seconds (60)), 0);
        reader.reset();
        hub.reset();
    }

    void TearDown() override
    {
        if (hub)
            endHub();
        if (watcher)
            watcher->finish();
    }

    void tell (const char* word, int first, int count) const
    {
        peers->writeLine (word + (" " + std::to_string (first)) + " " + std::to_string (count));
    }

    bool waitForPort (const std::string& port, seconds longest = seconds (100)) const
    {
        watcher->writeLine (port);
        return watcher->waitForLine ("there", longest);
    }

    bool waitForPorts (int first, int count) const
    {
        for (int i = first; i < first + count; ++i)
            if (! waitForPort (LightPeers::nameOf (i)))
                return false;
        return true;
    }

    template <typename Function>
    Cost measure (Function&& function) const
    {
        const auto before = hub->processorTime();
        const auto begin = Clock::now();
        function();
        const std::chrono::duration<double> time = Clock::now() - begin;
        return { hub->processorTime() - before, time.count() };
    }

    Cost rest (seconds time) const
    {
        return measure ([&] { std::this_thread::sleep_for (time); });
    }

    // Until it has done its work: two seconds cost no more than the two before.
    Cost settle() const
    {
        auto last = rest (seconds (2));
        for (int i = 0; i < 30; ++i)
        {
            const auto now = rest (seconds (2));
            if (now.processor > last.processor * 0.8 && now.processor < last.processor * 1.2 + 0.01)
                return now;
            last = now;
        }
        return last;
    }

    Cost callOneByOne (int first, int count) const
    {
        return measure (
            [&]
            {
                for (int i = first; i < first + count; ++i)
                {
                    tell ("call", i, 1);
                    ASSERT_TRUE (waitForPort (LightPeers::nameOf (i)));
                }
            });
    }

    Cost callTogether (int first, int count) const
    {
        return measure (
            [&]
            {
                tell ("call", first, count);
                ASSERT_TRUE (waitForPorts (first, count));
            });
    }

    // Each of many costs the hub no more than so many times what each of few does.
    static void compare (const char* what, const Cost& few, const Cost& many, double mostTimes)
    {
        std::printf ("%s: %.1f times the processor time (%.1f and %.1f ms), %.1f times the time (%.0f and "
                     "%.0f ms)\n",
                     what, many.processor / few.processor, few.processor * 1000, many.processor * 1000,
                     many.time / few.time, few.time * 1000, many.time * 1000);
        std::fflush (stdout);
        EXPECT_LT (many.processor / few.processor, mostTimes) << what;
    }

    std::optional<NetworkHosts> hosts;
    std::optional<Computer> computer;
    std::unique_ptr<HostProcess> peers, watcher, hub;
    std::optional<std::jthread> reader;
};

} // namespace

TEST_F (ManyPeers, costNoMoreThanFewWhenTheyComeAndGo)
{
    startHub ({ "-netAllowAll" });
    const auto alone = settle();
    const auto few = callTogether (0, 30) / 30;
    settle();
    const auto amongFew = callOneByOne (30, 8) / 8;
    settle();
    compare ("270 who come together, like 30", few, callTogether (38, 270) / 270, 6);
    settle();
    compare ("newcomers among 300, like among 30", amongFew, callOneByOne (308, 8) / 8, 16);

    tell ("leave", 0, 316);
    std::this_thread::sleep_for (seconds (3));
    compare ("a newcomer after 300 have left, like among 30", amongFew, callOneByOne (316, 1), 40);
    std::this_thread::sleep_for (seconds (12));
    compare ("rest after 300 have left, like before", alone, rest (seconds (2)), 8);
}

// Within a second anybody may take as long as he likes.
TEST_F (ManyPeers, areListedSoonAfterTheStart)
{
    if (! isLong)
        GTEST_SKIP() << "takes a minute";
    Cost costs[2];
    for (const int count : { 30, 300 })
    {
        tell ("show", 0, count);
        std::set<std::string> missing;
        for (int i = 0; i < count; ++i)
            missing.insert ('"' + LightPeers::nameOf (i) + '"');
        const auto begin = Clock::now();
        hub = computer->start ({});
        while (! missing.empty())
        {
            const auto line = hub->readLine (seconds (60));
            ASSERT_TRUE (line) << missing.size() << " are missing.";
            const auto start = line->find ('"');
            if (line->find (" is there. To connect") != std::string::npos)
                missing.erase (line->substr (start, line->find ('"', start + 1) - start + 1));
        }
        const std::chrono::duration<double> time = Clock::now() - begin;
        costs[count == 300] = { hub->processorTime(), time.count() };
        endHub();
    }
    compare ("300 listed after the start, like 30", costs[0], costs[1], 20);
    EXPECT_LT (costs[1].time, std::max (4 * costs[0].time, 1.0));
}

TEST_F (ManyPeers, areCalledByTheHub)
{
    if (! isLong)
        GTEST_SKIP() << "takes a minute";
    startHub ({});
    Cost costs[2];
    int called = 0;
    for (const int count : { 30, 300 })
    {
        tell ("show", called, count - called);
        std::this_thread::sleep_for (seconds (5));
        Words words;
        for (; called < count; ++called)
            words.insert (words.end(), { "-netConnect", LightPeers::nameOf (called) });
        computer->command (words);
        ASSERT_TRUE (waitForPorts (0, count));
        settle();
        costs[count == 300] = rest (seconds (8));
    }
    compare ("at rest, connected to 300, like to 30", costs[0], costs[1], 16);
}

TEST_F (ManyPeers, mayOfferHundredsOfPorts)
{
    if (! isLong)
        GTEST_SKIP() << "takes a minute";
    Cost costs[2];
    for (const int count : { 30, 300 })
    {
        std::string names;
        for (int i = 0; i < count; ++i)
            names += (i == 0 ? "\"Port " : ",\"Port ") + std::to_string (i) + '"';
        computer->save ("NetMIDI.SubPorts", "Ports",
                        (R"([{"Host":"Peer 0","DirectPorts":[)" + names + "]}]").c_str());
        tell ("offer", 0, count);
        startHub ({ "-netAllowAll" });
        settle();
        costs[count == 300] = measure (
                                  [&]
                                  {
                                      tell ("call", 0, 1);
                                      for (int i = 0; i < count; ++i)
                                          ASSERT_TRUE (waitForPort ("Peer 0:Port " + std::to_string (i)));
                                  })
                              / count;
        tell ("leave", 0, 1);
        endHub();
    }
    compare ("each of 300 ports of a peer, like of 30", costs[0], costs[1], 5);
}
