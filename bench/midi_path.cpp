// Measures how long a message takes from an input to an output, and what a change of the routes costs.

#include "../tests/midi/ports/FakeFamily.h"
#include "midi/ports/MidiManager.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MIDIRouter.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <memory>
#include <string>
#include <thread>
#include <vector>

using namespace Tr;
using Clock = std::chrono::steady_clock;

namespace
{

double nanosecondsSince (Clock::time_point start)
{
    return std::chrono::duration<double, std::nano> (Clock::now() - start).count();
}

// Reading the clock takes time itself. This time is subtracted from each result.
const double clockCost = []
{
    std::vector<double> times (10000);
    for (auto& time : times)
        time = nanosecondsSince (Clock::now());
    std::sort (times.begin(), times.end());
    return times[times.size() / 2];
}();

void report (const char* what, std::vector<double> times)
{
    std::sort (times.begin(), times.end());
    const auto at = [&] (double part)
    {
        return std::max (0.0, times[static_cast<size_t> (part * static_cast<double> (times.size() - 1))]
                                  - clockCost);
    };
    std::printf ("%-44s %9.0f %9.0f %9.0f\n", what, at (0.5), at (0.999), at (1));
}

struct Idle : MIDIMessageListener
{
    void receive (MIDIAlias*, MIDIMessage&, bool&) override {}
};

// A running manager with the given numbers of inputs and outputs, named "0", "1"...
struct Hub
{
    Hub (int inputs, int outputs) : manager (*MidiManager::instance())
    {
        manager.logPortChanges = false;
        manager.addFactory (&family);
        manager.setStopped (false);
        for (int i = 0; i < inputs; ++i)
            family.plug (true, std::to_string (i));
        for (int i = 0; i < outputs; ++i)
            family.plug (false, std::to_string (i));
        manager.refreshDeviceList();
        family.onSend = [] (const MIDIMessage&) {};
    }

    ~Hub()
    {
        delete MidiManager::getExisting();
        delete MIDIRouter::getExisting();
        delete MIDIAliasManager::getExisting();
    }

    static MIDIAlias* alias (int number, int direction)
    {
        return MIDIAliasManager::instance()->findAlias (std::to_string (number), direction, true);
    }

    static MIDIRoute* connect (int from, int to)
    {
        auto* router = MIDIRouter::instance();
        return router->getRoute (
            router->addRoute (alias (from, MIDIAlias::input), alias (to, MIDIAlias::output)));
    }

    std::shared_ptr<MidiInputBase> open (int input)
    {
        alias (input, MIDIAlias::input)->addRequester (&requester);
        return std::static_pointer_cast<MidiInputBase> (family.find (true, std::to_string (input)));
    }

    FakeFamily family;
    MidiManager& manager;
    MIDIDeviceRequester requester;
};

std::vector<double> play (MidiInputBase& input, int count)
{
    constexpr uint8_t note[] = { 0x90, 60, 100 };
    std::vector<double> times (static_cast<size_t> (count));
    for (auto& time : times)
    {
        const auto start = Clock::now();
        input.deliver (note, 3, 0);
        time = nanosecondsSince (start);
    }
    return times;
}

void shortMessages (int routes, int listeners)
{
    Hub hub (1, 16);
    const auto input = hub.open (0);
    for (int i = 0; i < routes; ++i)
        Hub::connect (0, i);
    std::vector<Idle> idle (static_cast<size_t> (listeners));
    for (auto& listener : idle)
    {
        hub.manager.addMessageListener (&listener);
        hub.manager.addOutputListener (&listener);
    }
    play (*input, 10000);
    report (("3 bytes, " + std::to_string (routes) + " routes, " + std::to_string (listeners) + " listeners")
                .c_str(),
            play (*input, 1000000));
}

void fourInputs()
{
    Hub hub (4, 1);
    std::vector<std::vector<double>> times (4);
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        Hub::connect (i, 0);
    for (int i = 0; i < 4; ++i)
        threads.emplace_back ([&, i] { times[static_cast<size_t> (i)] = play (*hub.open (i), 300000); });
    for (auto& thread : threads)
        thread.join();
    for (size_t i = 1; i < 4; ++i)
        times[0].insert (times[0].end(), times[i].begin(), times[i].end());
    report ("3 bytes, 4 inputs at once to one output", times[0]);
}

void whileRoutesChange()
{
    Hub hub (2, 2);
    Hub::connect (0, 0);
    auto* other = Hub::connect (1, 1);
    std::atomic<bool> done{ false };
    std::thread toggler (
        [&]
        {
            for (bool on = false; ! done; on = ! on)
            {
                other->setFlag (MIDIRoute::disabled, on);
                std::this_thread::sleep_for (std::chrono::milliseconds (1));
            }
        });
    report ("3 bytes, another route toggled every ms", play (*hub.open (0), 3000000));
    done = true;
    toggler.join();
}

void longSysEx()
{
    Hub hub (1, 1);
    Hub::connect (0, 0);
    const auto input = hub.open (0);
    std::vector<uint8_t> bytes (64 * 1024, 0x11);
    bytes.front() = 0xF0;
    bytes.back() = 0xF7;
    constexpr int count = 2000;
    const auto start = Clock::now();
    for (int i = 0; i < count; ++i)
        input->deliver (bytes.data(), static_cast<int> (bytes.size()), 0);
    const auto seconds = nanosecondsSince (start) / 1e9;
    std::printf ("%-44s %9.0f MB/s\n", "SysEx of 64 KiB",
                 count * static_cast<double> (bytes.size()) / seconds / 1e6);
}

void changesOfARoute()
{
    Hub hub (100, 100); // with an alias for each port
    auto* aliases = MIDIAliasManager::instance();
    for (int i = 0; i < 100; ++i)
        for (const auto direction : { MIDIAlias::input, MIDIAlias::output })
            aliases->assignOrCreate ("User " + std::to_string (i), std::to_string (i), direction);
    {
        const MIDIRouter::Update routes;
        const MIDIAliasManager::Update requests;
        for (int i = 0; i < 300; ++i)
            Hub::connect (i % 100, (i + i / 100) % 100);
    }

    std::vector<double> times (200);
    auto* route = MIDIRouter::instance()->getRoute (150);
    for (size_t i = 0; i < times.size(); ++i)
    {
        const auto start = Clock::now();
        route->setFlag (MIDIRoute::disabled, i % 2 == 0);
        times[i] = nanosecondsSince (start);
    }
    report ("change of a route: 200 ports, 300 routes", times);
}

} // namespace

int main()
{
    std::printf ("%-44s %9s %9s %9s\n", "nanoseconds", "median", "99.9 %", "worst");
    for (const auto listeners : { 0, 3 })
        for (const auto routes : { 0, 1, 4, 16 })
            shortMessages (routes, listeners);
    fourInputs();
    whileRoutesChange();
    longSysEx();
    changesOfARoute();
}
