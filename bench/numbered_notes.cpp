// Another program at a hub. bench/long_evening.py starts it.
//
//     numbered_notes PEER
//
// plays to the virtual port of a peer: numbered notes with 500 messages a second, clocks at 120 beats a
// minute, and a SysEx dump every two seconds. On another channel it holds each key for five seconds. It also
// listens to what the same program plays at the peer. When it reads "rest", it pauses until it reads "play".
//
// Each second it prints a line with these numbers:
// - notes received, and notes missing among them
// - messages that were out of order or damaged
// - the longest time without any message, in ms
// - clocks and dumps received
// - notes that sound for longer than the peer can have held them and been silent
// - notes received from a keyboard at the peer
// - notes that began more than a second after they were played, and the greatest delay, in ms
// - the longest time for which this program itself wasn't called or was behind, in ms, as on a busy computer
//
//     numbered_notes -device NAME
//
// is such a keyboard. It plays on channel 2 until its standard input ends, even in the middle of a note.

#include "support/JackServer.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <iostream>
#include <jack/jack.h>
#include <jack/midiport.h>
#include <poll.h>
#include <string>
#include <thread>
#include <unistd.h>

namespace
{

// A note begins and ends with the same number, which is coded in its pitch and velocity. Numbers follow the
// clock that all of these computers share, so the receiver of a note knows when it was played.
constexpr uint32_t messageCount = 2 * 128 * 127; // then the numbers begin again

using Message = std::array<uint8_t, 3>;

Message write (uint32_t number)
{
    const uint32_t note = number / 2;
    return { static_cast<uint8_t> (number % 2 == 0 ? 0x90 : 0x80), static_cast<uint8_t> (note % 128),
             static_cast<uint8_t> (note / 128 + 1) };
}

uint32_t read (const jack_midi_event_t& event)
{
    const auto* bytes = event.buffer;
    if (event.size != 3 || (bytes[0] != 0x90 && bytes[0] != 0x80) || bytes[2] == 0)
        return messageCount;
    return 2 * (bytes[1] + 128u * (bytes[2] - 1u)) + (bytes[0] == 0x80 ? 1 : 0);
}

// Returns a SysEx that is long enough to arrive in pieces.
std::array<uint8_t, 600> makeDump()
{
    std::array<uint8_t, 600> dump{ 0xF0, 0x7D };
    for (size_t i = 2; i + 1 < dump.size(); ++i)
        dump[i] = static_cast<uint8_t> (i * 7 % 128);
    dump.back() = 0xF7;
    return dump;
}

const auto dump = makeDump();

// Each key is played again only after ten minutes, so only its own end can silence it.
constexpr uint8_t heldChannel = 15;
constexpr uint64_t messagesForHeldKey = 2500;
// 5 s while the key is held, 12 s while its player is silent, and 3 s until the hub notices that.
constexpr std::chrono::seconds longestNote (5 + 12 + 3);
constexpr uint8_t noKey = 128;

struct Counts
{
    std::atomic<uint32_t> received{ 0 }, missing{ 0 }, misplaced{ 0 }, longestSilence{ 0 }, clocks{ 0 },
        dumps{ 0 }, hanging{ 0 }, keys{ 0 }, late{ 0 }, latest{ 0 }, pause{ 0 };
};

class Player
{
public:
    explicit Player (const std::string& peer) : listening ("TarvNet:" + peer), playing (listening + " (play)")
    {
        client = jack_client_open ("numbered notes", JackNoStartServer, nullptr);
        if (client == nullptr)
            return;
        in = jack_port_register (client, "in", JACK_DEFAULT_MIDI_TYPE, JackPortIsInput, 0);
        out = jack_port_register (client, "out", JACK_DEFAULT_MIDI_TYPE, JackPortIsOutput, 0);
        jack_set_process_callback (
            client,
            [] (jack_nframes_t frames, void* self)
            {
                static_cast<Player*> (self)->process (frames);
                return 0;
            },
            this);
        jack_activate (client);
    }

    bool isThere() const { return client != nullptr; }

    void rest (bool isSo) { isResting = isSo; }

    // Connects to the hub's ports again if the hub has created new ones. Notes that sounded on the old ones
    // have ended.
    void join()
    {
        if (! jack_port_connected (out))
            jack_connect (client, jack_port_name (out), playing.c_str());
        if (! jack_port_connected (in))
            isListeningAnew = jack_connect (client, listening.c_str(), jack_port_name (in)) == 0;
    }

    Counts counts;

private:
    using Time = std::chrono::steady_clock::time_point;

    void process (jack_nframes_t frames)
    {
        auto* target = jack_port_get_buffer (out, frames);
        jack_midi_clear_buffer (target);
        const auto now = std::chrono::steady_clock::now();
        const auto due = numberAt (now);
        if (isResting)
        {
            endNotes (target);
            next = due - due % 2;
        }
        else if (due > next + 500) // This computer slept, or is too slow. A note that was playing ends.
        {
            if (next > 0)
                counts.pause = std::max (counts.pause.load(), static_cast<uint32_t> (2 * (due - next)));
            endNotes (target);
            next = due - due % 2;
        }
        const auto count = std::min<uint64_t> (due > next && ! isResting ? due - next : 0, 8);
        for (uint64_t i = 0; i < count; ++i)
            play (target, static_cast<jack_nframes_t> (frames * i / count));

        const auto pause = std::chrono::duration_cast<std::chrono::milliseconds> (now - previous).count();
        counts.pause = std::max (counts.pause.load(), static_cast<uint32_t> (pause));
        if (now - previous > std::chrono::seconds (1)) // This computer slept, so the notes didn't get older.
            for (auto& since : soundingSince)
                since += since == Time() ? Time::duration() : now - previous;
        previous = now;
        if (isListeningAnew.exchange (false))
            soundingSince.fill ({});
        auto* source = jack_port_get_buffer (in, frames);
        jack_midi_event_t event;
        for (uint32_t i = 0; jack_midi_event_get (&event, source, i) == 0; ++i)
        {
            hear (event, now);
            last = now;
        }
        counts.hanging = static_cast<uint32_t> (
            std::count_if (soundingSince.begin(), soundingSince.end(),
                           [&] (auto since) { return since != Time() && now - since > longestNote; }));
        const auto silence = std::chrono::duration_cast<std::chrono::milliseconds> (now - last).count();
        counts.longestSilence = std::max<uint32_t> (counts.longestSilence, static_cast<uint32_t> (silence));
    }

    static uint64_t numberAt (Time time)
    {
        return static_cast<uint64_t> (
            std::chrono::duration_cast<std::chrono::milliseconds> (time.time_since_epoch()).count() / 2);
    }

    void play (void* target, jack_nframes_t place)
    {
        const auto message = write (static_cast<uint32_t> (next % messageCount));
        jack_midi_event_write (target, place, message.data(), message.size());
        constexpr uint8_t clock = 0xF8;
        if (next % 10 == 0) // 50 a second, which is a little faster than 120 beats a minute
            jack_midi_event_write (target, place, &clock, 1);
        if (next % 1000 == 0)
            jack_midi_event_write (target, place, dump.data(), dump.size());
        const auto key = static_cast<uint8_t> (next / messagesForHeldKey % 128);
        if (key != heldKey)
        {
            endHeldKey (target, place);
            heldKey = key;
            const Message begin{ 0x90 | heldChannel, key, 100 };
            jack_midi_event_write (target, place, begin.data(), begin.size());
        }
        ++next;
    }

    void endNotes (void* target)
    {
        if (next % 2 == 1)
            play (target, 0);
        endHeldKey (target, 0);
    }

    void endHeldKey (void* target, jack_nframes_t place)
    {
        if (heldKey == noKey)
            return;
        const Message end{ 0x80 | heldChannel, heldKey, 0 };
        jack_midi_event_write (target, place, end.data(), end.size());
        heldKey = noKey;
    }

    void hear (const jack_midi_event_t& event, Time now)
    {
        const auto* bytes = event.buffer;
        if (event.size == 1 && bytes[0] == 0xF8)
            ++counts.clocks;
        else if (bytes[0] == 0xF0 || bytes[0] < 0x80 || bytes[0] == 0xF7)
            hearDump (bytes, event.size);
        else
        {
            const auto status = bytes[0] & 0xF0;
            const size_t channel = bytes[0] % 16u;
            const auto first = soundingSince.begin() + static_cast<long> (channel * 128);
            if (event.size == 3 && (status == 0x90 || status == 0x80))
                first[bytes[1] % 128] = status == 0x90 && bytes[2] > 0 ? now : Time();
            else if (event.size == 3 && status == 0xB0 && (bytes[1] == 120 || bytes[1] == 123))
                std::fill_n (first, 128, Time());
            if (channel == 0)
                receive (read (event), now);
            else if (status == 0x90 && channel != heldChannel)
                ++counts.keys;
        }
    }

    void hearDump (const uint8_t* bytes, size_t size)
    {
        if (bytes[0] == 0xF0)
            heardOfDump = 0;
        const bool isRight =
            heardOfDump + size <= dump.size()
            && std::equal (bytes, bytes + size, dump.begin() + static_cast<long> (heardOfDump));
        heardOfDump = isRight ? heardOfDump + size : dump.size() + 1;
        if (! isRight)
            ++counts.misplaced;
        else if (heardOfDump == dump.size())
            ++counts.dumps;
    }

    void receive (uint32_t number, Time now)
    {
        if (number < messageCount && number % 2 == 0)
        {
            const auto age = 2 * ((numberAt (now) + messageCount - number) % messageCount);
            counts.late += age > 1000 ? 1 : 0;
            counts.latest = std::max (counts.latest.load(), static_cast<uint32_t> (age));
        }
        const auto skipped = (number + messageCount - expected) % messageCount;
        if (number < messageCount && number % 2 == 1 && skipped > messageCount / 2)
            return; // RTP-MIDI repeats the end of a note several times.
        ++counts.received;
        if (number == messageCount || skipped > messageCount / 2)
            ++counts.misplaced;
        else
            counts.missing += skipped;
        if (number < messageCount)
            expected = (number + 1) % messageCount;
    }

    const std::string listening, playing; // ports of the hub
    jack_client_t* client;
    jack_port_t *in = nullptr, *out = nullptr;
    uint64_t next = 0;
    uint8_t heldKey = noKey;
    std::atomic<bool> isResting{ false }, isListeningAnew{ false };
    uint32_t expected = 0;
    size_t heardOfDump = 0;
    std::array<Time, 16 * 128> soundingSince{}; // for each channel and key
    Time last = std::chrono::steady_clock::now(), previous = last;
};

} // namespace

int main (int count, char** words)
{
    if (count > 2)
    {
        support::JackPeer device ("device", support::JackPeer::Kind::hardware, words[2]);
        pollfd input{ STDIN_FILENO, POLLIN, 0 };
        for (uint8_t status = 0x91; ::poll (&input, 1, 100) == 0; status ^= 0x10)
            device.send ({ status, 60, 100 });
        return 0;
    }

    Player player (count > 1 ? words[1] : "");
    if (! player.isThere())
        return 1;
    std::thread (
        [&player]
        {
            for (std::string word; std::getline (std::cin, word);)
                player.rest (word == "rest");
        })
        .detach();
    for (;;)
    {
        for (int i = 0; i < 10; ++i)
        {
            player.join();
            std::this_thread::sleep_for (std::chrono::milliseconds (100));
        }
        auto& counts = player.counts;
        std::printf ("%u %u %u %u %u %u %u %u %u %u %u\n", counts.received.exchange (0),
                     counts.missing.exchange (0), counts.misplaced.exchange (0),
                     counts.longestSilence.exchange (0), counts.clocks.exchange (0),
                     counts.dumps.exchange (0), counts.hanging.load(), counts.keys.exchange (0),
                     counts.late.exchange (0), counts.latest.exchange (0), counts.pause.exchange (0));
        std::fflush (stdout);
    }
}
