// A keyboard plays to a synth on a serial line that can't keep up, and to another synth.

#include "midi/ports/ManagerFixture.h"
#include "midi/serial/SerialFixture.h"
#include "midi/serial/SerialMIDIFactory.h"
#include "support/PseudoTerminal.h"
#include "support/SysEx.h"

#include <algorithm>
#include <atomic>
#include <gmock/gmock.h>
#include <thread>

namespace Tr
{

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

class SlowRoute : public ManagerFixture
{
protected:
    SlowRoute()
    {
        plug (true, "Keys");
        plug (true, "Program");
        plug (false, "Other");
        family.onSend = [this] (const MIDIMessage&) { arrival = Clock::now().time_since_epoch().count(); };
        ports.port (cable.name()).setConfig ({ 31250, 8, 0, 0, 512 });
        serial.addPort (&ports.port (cable.name()), "Slow");
        manager.setStopped (false);
        connect (in ("Keys"), out ("Other"));
        slow = connect (in ("Keys"), out ("Slow"));
        connect (in ("Program"), out ("Slow"));
        EXPECT_TRUE (waitFor (
            [&]
            {
                return manager.getAliasPortState (out ("Slow")) == MidiManager::openRequested
                       && family.isOpen (true, "Keys") && family.isOpen (true, "Program");
            }));
    }

    ~SlowRoute() override
    {
        manager.setStopped (true, true);
        delete SerialMIDIFactory::getExisting();
    }

    // Returns within how many ms 99 of 100 notes of the keyboard reach the other synth.
    double play()
    {
        std::vector<double> times;
        for (int i = 0; i < 500; ++i, std::this_thread::sleep_for (1ms))
        {
            const auto begin = Clock::now();
            family.receive ("Keys", { static_cast<uint8_t> (i % 2 == 0 ? 0x90 : 0x80), 60, 64 });
            times.push_back (std::chrono::duration<double, std::milli> (Clock::duration (arrival)
                                                                        - begin.time_since_epoch())
                                 .count());
        }
        std::sort (times.begin(), times.end());
        return times[times.size() * 99 / 100];
    }

    template <typename Action>
    static double timeOf (Action&& action)
    {
        const auto begin = Clock::now();
        action();
        return std::chrono::duration<double, std::milli> (Clock::now() - begin).count();
    }

    PseudoTerminal cable; // the other side reads nothing
    SerialPorts ports;
    SerialMIDIFactory& serial = *SerialMIDIFactory::instance();
    MIDIRoute* slow = nullptr;
    std::atomic<Clock::rep> arrival{ 0 };
};

TEST_F (SlowRoute, delaysNoOtherRoute)
{
    const auto usual = play();
    family.receive ("Program", support::makeSysEx (30000));
    const auto besideSysEx = play();

    std::atomic<bool> isOver{ false };
    std::thread faders (
        [&]
        {
            for (int i = 0; ! isOver; ++i, std::this_thread::sleep_for (500us))
                family.receive ("Program",
                                { static_cast<uint8_t> (0xB0 | i % 8), 7, static_cast<uint8_t> (i & 127) });
        });
    const auto besideFaders = play();
    isOver = true;
    faders.join();
    std::printf ("99 of 100 notes within %.3f ms; %.3f beside 30000 bytes of SysEx, %.3f beside 2000 faders "
                 "a second\n",
                 usual, besideSysEx, besideFaders);
    EXPECT_LT (besideSysEx, usual + 100); // a sender that waits for the line waits for seconds
    EXPECT_LT (besideFaders, usual + 100);

    const auto disabling = timeOf ([&] { slow->setFlag (MIDIRoute::disabled, true); });
    const auto unplugging = timeOf ([&] { unplug (true, "Program"); });
    const auto quitting = timeOf ([&] { manager.setStopped (true, true); });
    std::printf ("%.0f ms to switch the route off, %.0f to remove the source, %.0f to stop\n", disabling,
                 unplugging, quitting);
    EXPECT_LT (disabling + unplugging + quitting, 2500);
}

} // namespace Tr
