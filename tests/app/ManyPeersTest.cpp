// ctest: timeout=600
#include "app/Computers.h"
#include "app/LightPeers.h"

#include <algorithm>
#include <cstdio>

// What one computer costs a hub is the same whoever else is there. Only figures of one run are compared, and
// only the time that the processors gave the hub: so a busy computer matters little.
using std::chrono::seconds;
using support::Computer;
using support::HostProcess;
using support::LightPeers;
using support::NetworkHosts;
using support::Words;
using Clock = std::chrono::steady_clock;

namespace
{

class ManyPeers : public testing::Test
{
protected:
    struct Cost
    {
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
        // What it says goes nowhere.
        reader.emplace ([this] (const std::stop_token& stop)
                        { while (! stop.stop_requested()) hub->readLine (std::chrono::milliseconds (100)); });
    }

    void TearDown() override
    {
        reader.reset();
        if (watcher)
            watcher->finish();
        if (const auto* path = std::getenv ("TARV_HUB_LOG"); path != nullptr && hub)
            std::ofstream (path) << hub->output() << "---\n" << peers->output();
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

    static void show (const char* what, const Cost& few, const Cost& many)
    {
        std::printf ("%s: processor %.3f and %.3f s: %.1f times; time %.2f and %.2f s: %.1f times\n", what,
                     few.processor, many.processor, many.processor / few.processor, few.time, many.time,
                     many.time / few.time);
        std::fflush (stdout);
    }

    std::optional<NetworkHosts> hosts;
    std::optional<Computer> computer;
    std::unique_ptr<HostProcess> peers, watcher, hub;
    std::optional<std::jthread> reader;
};

} // namespace

TEST_F (ManyPeers, newcomersCostTheSame)
{
    startHub ({ "-netAllowAll" });
    const auto alone = settle();
    callTogether (0, 20);
    settle();
    const auto amongFew = callOneByOne (20, 8);
    callTogether (28, 272);
    settle();
    const auto amongMany = callOneByOne (300, 8);
    show ("8 newcomers among 20 and 300", amongFew, amongMany);

    tell ("leave", 0, 308);
    std::this_thread::sleep_for (seconds (3));
    const auto afterwards = callOneByOne (400, 1);
    show ("one before, and one after 300 have left", { amongFew.processor / 8, amongFew.time / 8 },
          afterwards);
    std::this_thread::sleep_for (seconds (12));
    show ("rest before and after 300", alone, rest (seconds (2)));
}

TEST_F (ManyPeers, callTogether)
{
    startHub ({ "-netAllowAll" });
    settle();
    const auto few = callTogether (0, 30);
    settle();
    const auto many = callTogether (30, 270);
    show ("each of 30 and of 270 who come together", { few.processor / 30, few.time / 30 },
          { many.processor / 270, many.time / 270 });
}
