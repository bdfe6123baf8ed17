// Measures what MIDI 2.0 costs. The translation of a note to a packet and back is compared with the parser
// that every incoming byte passes. Then a route is measured with and without a MIDI-CI device on its ports.

#include "../tests/midi/ports/FakeFamily.h"
#include "midi/ports/ByteParser.h"
#include "midi/ports/MidiManager.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MIDIRouter.h"
#include "midi2/MIDI2Factory.h"
#include "midi2/MIDI2Translator.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <new>
#include <random>
#include <thread>
#include <vector>

using namespace Tr;
using Clock = std::chrono::steady_clock;

static std::atomic<long> allocations{ 0 };

void* operator new (std::size_t size)
{
    ++allocations;
    if (auto* memory = std::malloc (size))
        return memory;
    throw std::bad_alloc();
}

void operator delete (void* memory) noexcept
{
    std::free (memory);
}

void operator delete (void* memory, std::size_t) noexcept
{
    std::free (memory);
}

namespace
{

constexpr int notesInTurn = 1000;

// Returns the nanoseconds for one note, each the median of many turns. The functions alternate, so that a
// busy computer slows both equally.
template <typename First, typename Second>
std::array<double, 2> compare (First&& first, Second&& second)
{
    std::vector<double> times[2];
    const auto measure = [&] (auto& function, std::vector<double>& list)
    {
        const auto begin = Clock::now();
        for (int i = 0; i < notesInTurn; ++i)
            function (static_cast<uint8_t> (i & 127));
        list.push_back (std::chrono::duration<double, std::nano> (Clock::now() - begin).count()
                        / notesInTurn);
    };
    for (int turn = 0; turn < 2000; ++turn)
    {
        measure (first, times[0]);
        measure (second, times[1]);
    }
    for (auto& list : times)
        std::nth_element (list.begin(), list.begin() + 1000, list.end());
    return { times[0][1000], times[1][1000] };
}

struct Translation : MIDI2Translator::Listener
{
    Translation() { translator.listener = this; }

    void onUMPPacket (const uint8_t* packet) override { std::memcpy (last, packet, 8); }

    void onMIDI1Message (const MIDIMessage& message, int) override { sum += message.data[1]; }

    void play (uint8_t note)
    {
        const uint8_t bytes[] = { 0x90, note, 100 };
        translator.midi1ToUMP (MIDIMessage (bytes, 3));
        translator.umpToMIDI1 (last);
    }

    MIDI2Translator translator;
    uint8_t last[16] = {};
    long sum = 0;
};

struct Parser
{
    void play (uint8_t note)
    {
        const uint8_t bytes[] = { 0x90, note, 100 };
        parser.parse (bytes, 3, [this] (const uint8_t* data, int) { sum += data[1]; });
    }

    ByteParser parser{ ByteParser::packets };
    long sum = 0;
};

void measureTranslation()
{
    Translation translation;
    Parser parser;
    parser.play (1);
    const auto before = allocations.load();
    const auto [there, parsed] =
        compare ([&] (uint8_t note) { translation.play (note); }, [&] (uint8_t note) { parser.play (note); });
    std::printf ("a note to UMP and back %.1f ns, ByteParser %.1f ns; %ld allocations\n", there, parsed,
                 allocations - before - 24); // allocated by the lists of times
}

void measureRoute()
{
    auto& manager = *MidiManager::instance();
    manager.logPortChanges = false;
    FakeFamily family;
    manager.addFactory (&family);
    family.onSend = [] (const MIDIMessage&) {};
    for (const char* name : { "A", "B" })
        for (const bool isInput : { true, false })
            family.plug (isInput, name);
    manager.setStopped (false);
    auto& aliases = *MIDIAliasManager::instance();
    for (const char* name : { "A", "B" })
        MIDIRouter::instance()->addRoute (aliases.findAlias (name, MIDIAlias::input, true),
                                          aliases.findAlias (name, MIDIAlias::output, true));
    auto& factory = *MIDI2Factory::instance();
    const auto isActive = [&]
    {
        bool result = false;
        factory.work.runAndWait ([&]
                                 { result = factory.getDevices()[0]->getState() == MIDI2Device::active; });
        return result;
    };
    std::vector<double> with, without;
    const auto playTo = [&] (const char* name) {
        return [&, name] (uint8_t note) { family.receive (name, { 0x90, note, 100 }); };
    };
    while (! family.isOpen (true, "A") || ! family.isOpen (true, "B") || ! family.isOpen (false, "B"))
        std::this_thread::sleep_for (std::chrono::milliseconds (5));

    // The manager's listeners receive from all ports, so the device would slow a route without it, too.
    // Therefore each round measures first without the device, and then with it.
    for (int round = 0; round < 20; ++round)
    {
        without.push_back (compare (playTo ("A"), playTo ("B"))[0]);
        factory.work.runAndWait (
            [&]
            {
                factory.addDevice ("Device", "A", "A");
                factory.startDevices();
            });
        while (! isActive())
            std::this_thread::sleep_for (std::chrono::milliseconds (5));
        with.push_back (compare (playTo ("A"), playTo ("B"))[0]);
        factory.work.runAndWait ([&] { factory.removeDevice (*factory.getDevices()[0]); });
    }
    for (auto* list : { &with, &without })
        std::sort (list->begin(), list->end());
    std::printf ("a route %.0f ns, with a MIDI 2.0 device on its ports %.0f ns: %.2f times\n", without[10],
                 with[10], with[10] / without[10]);
    delete MIDI2Factory::getExisting();
    delete MidiManager::getExisting();
}

long residentKilobytes()
{
    long pages = 0, resident = 0;
    std::ifstream ("/proc/self/statm") >> pages >> resident;
    return resident * 4;
}

// Sends what strangers may send to a device: Discovery messages from 10,000 ids, random and truncated
// messages, tunnel messages, and a SysEx in packets that never ends.
void measureStrangers()
{
    auto& manager = *MidiManager::instance();
    manager.logPortChanges = false;
    FakeFamily family;
    manager.addFactory (&family);
    std::atomic<int> answers{ 0 };
    family.onSend = [&] (const MIDIMessage& message)
    { answers += message.length > 4 && message.data[4] == 0x71; };
    for (const bool isInput : { true, false })
        family.plug (isInput, "A");
    manager.setStopped (false);
    auto& factory = *MIDI2Factory::instance();
    int own = 0;
    factory.work.runAndWait (
        [&]
        {
            auto& device = factory.addDevice ("Device", "A", "A");
            device.info.setIdentity ({ 0x7D0000, 1, 1, 1, 0x0C, 512 });
            device.info.properties.setProperty ("X", 1);
            device.setType (MIDI2Device::myself);
            device.setTranslationForced (true);
            factory.setUmpEnabled (true);
            factory.startDevices();
            own = device.info.getMUID();
        });
    while (! family.isOpen (true, "A") || ! family.isOpen (false, "A"))
        std::this_thread::sleep_for (std::chrono::milliseconds (5));

    std::mt19937 random (1);
    const auto discovery = [] (int muid)
    {
        return CIWriter (CIKind::discovery, 1, muid, broadcastMUID)
            .identity ({ static_cast<uint32_t> (muid), 1, 1, 1, 0x0C, 512 })
            .end();
    };
    const auto before = residentKilobytes();
    for (int i = 0; i < 100000; ++i)
    {
        Bytes message;
        if (i % 10 == 0)
            message = discovery (1 + i / 10);
        else if (i % 10 < 4)
            // A packet of a message that never ends.
            message = { 0xF0, 0x7D, 0x10, 0x30, 0x26, 1, 2, 0, 3, 4, 5, 6, 0xF7 };
        else
        {
            CIWriter writer (static_cast<CIKind> (0x20 + random() % 0x60), 1 + random() % 2,
                             1 + random() % 10000, own);
            for (auto count = random() % 200; count > 0; --count)
                writer.number (random() % 4 == 0 ? random() & 0x7F : random() & 1, 1);
            message = writer.end();
        }
        if (i == 1)
            message = { 0xF0, 0x7D, 0x10, 0x30, 0x16, 1, 2, 0, 3, 4, 5, 6, 0xF7 };
        family.receive ("A", message);
        if (i % 500 == 0)
            factory.processPending();
    }
    const auto grown = residentKilobytes() - before;
    factory.work.runAndWait ([&] { factory.setUmpEnabled (false); });
    answers = 0;
    family.receive ("A", discovery (0x100000));
    for (int i = 0; i < 1000 && answers == 0; ++i)
        std::this_thread::sleep_for (std::chrono::milliseconds (1));
    std::printf (
        "100,000 messages of strangers: %ld KB more, %zu remote devices kept, the next Discovery is %s\n",
        grown, factory.getRemotes().size(), answers > 0 ? "answered" : "NOT ANSWERED");
    delete MIDI2Factory::getExisting();
    delete MidiManager::getExisting();
}

} // namespace

int main()
{
    measureTranslation();
    measureRoute();
    measureStrangers();
}
