// A synth on a serial line, which takes no more than 3125 bytes a second.

#include "midi/serial/SerialFixture.h"
#include "platform/lock.h"
#include "support/LongTest.h"
#include "support/PseudoTerminal.h"

#include <algorithm>
#include <atomic>
#include <gmock/gmock.h>
#include <map>
#include <set>
#include <thread>

using namespace Tr;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace
{

class Synth
{
public:
    Synth() : reader ([this] { read(); }) {}

    ~Synth()
    {
        isEnding = true;
        reader.join();
    }

    std::string heard()
    {
        const Lock hold (lock);
        return bytes;
    }

    PseudoTerminal cable;

private:
    void read()
    {
        const auto begin = Clock::now();
        for (size_t count = 0; ! isEnding;)
        {
            const auto due = static_cast<size_t> ((Clock::now() - begin) / 320us); // each byte takes 320 us
            const auto next = cable.read (std::min<size_t> (due - count, 256), 1);
            count = next.empty() ? due : count + next.size(); // an idle line saves up nothing for later
            {
                const Lock hold (lock);
                bytes += next;
            }
            std::this_thread::sleep_for (2ms);
        }
    }

    Mutex lock;
    std::string bytes;
    std::atomic<bool> isEnding{ false };
    std::thread reader;
};

class SlowSynth : public testing::Test
{
protected:
    SlowSynth()
    {
        port.setConfig ({ 31250, 8, 0, 0, 512 });
        EXPECT_TRUE (port.addRequester (&user, Device::output));
    }

    bool send (std::initializer_list<int> message)
    {
        uint8_t bytes[3];
        std::copy (message.begin(), message.end(), bytes);
        const auto begin = Clock::now();
        const bool isSent = port.write (bytes, static_cast<int> (message.size())) > 0;
        waits.push_back (Clock::now() - begin);
        return isSent;
    }

    double milliseconds (double part)
    {
        std::sort (waits.begin(), waits.end());
        return std::chrono::duration<double, std::milli> (
                   waits[static_cast<size_t> (part * static_cast<double> (waits.size() - 1))])
            .count();
    }

    Synth synth;
    SerialPorts ports;
    SerialPort& port = ports.port (synth.cable.name());
    Device::Requester user;
    std::vector<Clock::duration> waits;
};

} // namespace

// If TARV_LONG_TEST is set, the test lasts as long as a song: 2000 messages a second for 20 s.
TEST_F (SlowSynth, eightFadersAndNotesAreTooMuch)
{
    const bool isLong = support::isLongTest;
    const int rate = isLong ? 2000 : 15000, seconds = isLong ? 20 : 2;
    std::map<int, int> last;
    const auto begin = Clock::now();
    int refused = 0, notes = 0;
    for (int i = 0; i < rate * seconds; ++i)
    {
        const int fader = i % 8, value = i / 8 % 128;
        EXPECT_TRUE (send ({ 0xB0 | fader, 7, value }));
        last[fader] = value;
        if (i % 50 == 0)
        {
            refused += ! send ({ 0x90, 36 + i / 50 % 48, 100 });
            EXPECT_TRUE (send ({ 0x80, 36 + (i / 50 + 46) % 48, 64 })); // ends the note before the last one
            ++notes;
        }
        std::this_thread::sleep_until (begin + std::chrono::microseconds (1000000ll * i / rate));
    }
    for (int note = 0; note < 128; ++note)
        EXPECT_TRUE (send ({ 0x80, note, 64 }));
    std::printf ("%d of %d notes refused; a message takes its sender %.3f ms (90 %%), %.3f ms at most\n",
                 refused, notes, milliseconds (0.9), milliseconds (1));
    EXPECT_LT (milliseconds (0.9), 0.5) << "No sender is held up.";

    const auto end = Clock::now();
    const auto hasEnded = [&] { return synth.heard().ends_with (std::string ("\x80\x7f\x40")); };
    EXPECT_TRUE (waitFor (hasEnded));
    const std::chrono::duration<double> time = Clock::now() - end;
    std::printf ("The last message came %.1f s after the end.\n", time.count());
    EXPECT_LT (time.count(), 12);

    const auto heard = synth.heard();
    ASSERT_EQ (heard.size() % 3, 0u);
    std::map<int, int> values;
    std::set<int> sounding;
    for (size_t i = 0; i < heard.size(); i += 3)
    {
        const int status = static_cast<uint8_t> (heard[i]);
        if (status == 0x90)
            sounding.insert (heard[i + 1]);
        else if (status == 0x80)
            sounding.erase (heard[i + 1]);
        else
            values[status & 15] = heard[i + 2];
    }
    EXPECT_EQ (values, last);
    EXPECT_THAT (sounding, testing::IsEmpty());
}

TEST (SerialLine, closingEndsNotesAndDropsTheRest)
{
    PseudoTerminal cable;
    const SerialPorts ports;
    auto& port = ports.port (cable.name());
    Device::Requester user;
    ASSERT_TRUE (port.addRequester (&user, Device::output));
    std::string sysEx (30000, '\x01');
    sysEx.front() = '\xF0';
    sysEx.back() = '\xF7';
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ (port.write (sysEx.data(), 30000), 30000);
    EXPECT_EQ (port.write ("\x90\x3c\x40", 3), 3);
    EXPECT_EQ (port.write ("\x80\x3c\x40", 3), 3);

    std::string heard;
    std::thread synth (
        [&]
        {
            for (std::string next = "-"; ! next.empty() && ! heard.ends_with ("\x40"); heard += next)
                next = cable.read (1);
        });
    port.removeRequester (&user);
    synth.join();
    EXPECT_LT (heard.size(), 100000u);
    EXPECT_TRUE (heard.ends_with ("\x01\x80\x3c\x40")) << heard.size();

    // If the other side reads nothing, closing takes a moment.
    ASSERT_TRUE (port.addRequester (&user, Device::output));
    for (int i = 0; i < 5; ++i)
        port.write (sysEx.data(), 30000);
    port.write ("\x80\x3c\x40", 3);
    const auto begin = Clock::now();
    port.removeRequester (&user);
    EXPECT_LT (Clock::now() - begin, 10s);
}
