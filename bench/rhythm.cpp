// Measures whether notes keep their distances on the way to another computer. A program plays them at random
// positions in JACK's periods on one computer, and another program receives them on the other one. All times
// come from JACK.
#include "app/Computers.h"

#include <algorithm>
#include <cstdio>
#include <gtest/gtest.h>
#include <jack/jack.h>
#include <jack/midiport.h>
#include <random>

using std::chrono::seconds;
using support::Computer;
using support::HostProcess;
using support::NetworkHosts;

namespace
{

constexpr size_t noteCount = 1000; // each one begins or ends a note

// The program on one of the two computers. When all notes have been played, it prints the time of each.
class Player
{
public:
    Player (bool isPlaying, const std::string& partner) : plays (isPlaying)
    {
        client = jack_client_open (plays ? "player" : "listener", JackNoStartServer, nullptr);
        port = jack_port_register (client, "midi", JACK_DEFAULT_MIDI_TYPE,
                                   plays ? JackPortIsOutput : JackPortIsInput, 0);
        jack_set_process_callback (
            client,
            [] (jack_nframes_t frames, void* self)
            {
                auto& own = *static_cast<Player*> (self);
                auto* buffer = jack_port_get_buffer (own.port, frames);
                own.plays ? own.play (buffer, frames) : own.hear (buffer);
                return 0;
            },
            this);
        jack_activate (client);
        const auto* own = jack_port_name (port);
        while (jack_connect (client, plays ? own : partner.c_str(), plays ? partner.c_str() : own) != 0)
            std::this_thread::sleep_for (std::chrono::milliseconds (50));
    }

    ~Player() { jack_client_close (client); }

    Player (const Player&) = delete;
    Player& operator= (const Player&) = delete;

    void run()
    {
        std::cout << "joined" << std::endl;
        std::string line;
        std::getline (std::cin, line);
        next = 0;
        while (plays && next < noteCount)
            std::this_thread::sleep_for (std::chrono::milliseconds (50));
        if (plays)
            std::cout << "played\n";
        for (const auto time : times)
            std::cout << time << "\n";
        std::cout << std::flush;
    }

private:
    // Plays about one note in 20 ms.
    void play (void* buffer, uint32_t frames)
    {
        jack_midi_clear_buffer (buffer);
        const auto place = random() % 960;
        if (next >= noteCount || place >= frames)
            return;
        const uint8_t message[] = { static_cast<uint8_t> (next % 2 == 0 ? 0x90 : 0x80),
                                    static_cast<uint8_t> (next / 2 % 128),
                                    static_cast<uint8_t> (1 + next / 256) };
        jack_midi_event_write (buffer, place, message, sizeof (message));
        times[next++] = timeOf (place);
    }

    void hear (void* buffer)
    {
        jack_midi_event_t event;
        for (uint32_t i = 0; jack_midi_event_get (&event, buffer, i) == 0; ++i)
            if (const auto* bytes = event.buffer; event.size == 3 && bytes[2] > 0 && bytes[0] < 0xA0)
                if (const auto number = ((bytes[2] - 1u) * 128 + bytes[1]) * 2 + (bytes[0] == 0x80 ? 1 : 0);
                    number < noteCount && times[number] == 0) // Some protocols repeat the end of a note.
                    times[number] = timeOf (event.time);
    }

    int64_t timeOf (uint32_t place) const
    {
        return static_cast<int64_t> (jack_frames_to_time (client, jack_last_frame_time (client) + place));
    }

    const bool plays;
    jack_client_t* client;
    jack_port_t* port;
    std::mt19937 random{ 1 };
    std::atomic<size_t> next{ noteCount };
    std::vector<int64_t> times = std::vector<int64_t> (noteCount);
};

std::unique_ptr<HostProcess> startPlayer (const Computer& computer, bool isPlaying,
                                          const std::string& partner)
{
    auto player = computer.run (
        [=]
        {
            Player (isPlaying, partner).run();
            return 0;
        });
    EXPECT_TRUE (player->waitForLine ("joined"));
    return player;
}

void measure (const char* protocol, const support::TypedCommands& hostWords, const char* connect,
              unsigned frames)
{
    NetworkHosts hosts (2);
    const Computer server (hosts, 0, seconds (5), frames), client (hosts, 1, seconds (5), frames);
    const auto serving = server.start (hostWords), connecting = client.start ({});
    ASSERT_TRUE (connecting->waitForLine ("'host0' discovered")) << connecting->output();
    client.command ({ connect, server.name });

    const auto listener = startPlayer (server, false, "TarvNet:host1"),
               player = startPlayer (client, true, "TarvNet:host0 (play)");
    std::this_thread::sleep_for (seconds (3)); // until the hubs have finished starting
    player->writeLine ("play");
    ASSERT_TRUE (player->waitForLine ("played", seconds (60)));
    std::this_thread::sleep_for (std::chrono::milliseconds (500));
    listener->writeLine ("tell");
    std::vector<double> delays;
    for (size_t i = 0; i < noteCount; ++i)
    {
        const auto start = std::stoll (player->readLine().value_or ("0")),
                   end = std::stoll (listener->readLine().value_or ("0"));
        if (start != 0 && end != 0)
            delays.push_back (static_cast<double> (end - start) / 1000);
    }
    ASSERT_FALSE (delays.empty());
    std::sort (delays.begin(), delays.end());
    const auto at = [&] (double part) { return delays[static_cast<size_t> (part * (delays.size() - 1.0))]; };
    std::printf ("%-13s %5u frames: usual delay %5.2f ms, 99 of 100 within %5.2f ms, %zu of %zu arrived\n",
                 protocol, frames, at (0.5), at (0.995) - at (0.005), delays.size(), noteCount);
    std::fflush (stdout);
}

} // namespace

static void measureBoth (unsigned frames)
{
    measure ("own protocol", { "-netAllowAll" }, "-netConnect", frames);
    measure ("RTP-MIDI", { "-rtphEnableDiscoverable", "-rtphAllowAll" }, "-rtpcConnect", frames);
}

TEST (Rhythm, shortPeriods)
{
    measureBoth (256);
}

TEST (Rhythm, longPeriods)
{
    measureBoth (1024);
}
