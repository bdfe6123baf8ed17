#include "support/JackServer.h"

#include "platform/lock.h"
#include "support/WaitFor.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <jack/jack.h>
#include <jack/midiport.h>
#include <stdexcept>
#include <sys/file.h>
#include <thread>
#include <tuple>
#include <unistd.h>
#include <utility>

namespace support
{

// Returns a name for a server, and the locked file that reserves it. There are only a few names, which are
// used again and again: JACK knows eight at most, and forgets the name of a killed server only when another
// server takes it. Without rights for a /dev/shm of their own, test programs that run at the same time get
// different names, or wait for one.
static std::pair<int, std::string> reserveName()
{
    const auto limit = std::chrono::steady_clock::now() + std::chrono::minutes (2);
    while (std::chrono::steady_clock::now() < limit)
    {
        for (const auto* name : { "tarv-test-1", "tarv-test-2", "tarv-test-3", "tarv-test-4" })
        {
            // The lock is a file beside JACK's own ones. A socket wouldn't do, because each test program has
            // a network of its own.
            const auto file = std::string ("/dev/shm/") + name + ".lock";
            const auto holder = open (file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0666);
            if (holder >= 0 && flock (holder, LOCK_EX | LOCK_NB) == 0)
                return { holder, name };
            close (holder);
        }
        std::this_thread::sleep_for (std::chrono::milliseconds (50));
    }
    throw std::runtime_error ("all names for JACK servers are taken");
}

// Removes files that were left behind by a server that was killed, or ended before its clients. They would
// disturb the next server.
static void removeLeftovers (const std::string& serverName)
{
    std::error_code ignored;
    for (const auto& file : std::filesystem::directory_iterator ("/dev/shm", ignored))
        if (file.path().filename().string().find ("_" + serverName + "_") != std::string::npos)
            std::filesystem::remove (file.path(), ignored);
}

JackServer::JackServer (Start when, std::chrono::seconds longestPeriod) : patience (longestPeriod)
{
    std::tie (reservation, name) = reserveName();
    removeLeftovers (name);
    if (const auto* previous = std::getenv ("JACK_DEFAULT_SERVER"))
        previousName = previous;
    setenv ("JACK_DEFAULT_SERVER", name.c_str(), 1);
    if (when == Start::now)
        start();
}

JackServer::~JackServer()
{
    stop();
    setenv ("JACK_DEFAULT_SERVER", previousName.c_str(), 1);

    removeLeftovers (name);
    close (reservation);
}

void JackServer::start (unsigned framesInAPeriod)
{
    if (server != nullptr)
        return;

    // All JACK clients of a process share one view of the server. The program's own client keeps that view
    // for a moment after the server's end. A client that joins meanwhile would use the dead server.
    waitFor (
        []
        {
            std::ifstream file ("/proc/self/maps");
            const std::string maps (std::istreambuf_iterator<char> (file), {});
            return maps.find ("/dev/shm/jack-0") == std::string::npos;
        });

    const auto timeout = std::to_string (patience.count() / 10); // the server waits for ten of these timeouts
    // The server complains about each late client. Its output isn't read, and a full pipe would block it.
    server = std::make_unique<LaunchedProgram> (std::vector<std::string>{
        "sh", "-c", "exec \"$0\" \"$@\" > /dev/null 2>&1", "jackd", "-S", "-r", "-t", timeout, "-n", name,
        "-d", "dummy", "-r", "48000", "-p", std::to_string (framesInAPeriod) });
    if (! waitForPort ("system:capture_1"))
        throw std::runtime_error ("the JACK server does not start");
}

void JackServer::stop()
{
    server.reset();
}

void JackServer::freeze()
{
    server->freeze();
}

void JackServer::goOn()
{
    server->goOn();
}

bool JackServer::waitForPort (const std::string& port)
{
    return waitFor (
        [&]
        {
            return ("\n" + LaunchedProgram ({ "jack_lsp" }).finish()).find ("\n" + port + "\n")
                   != std::string::npos;
        });
}

JackPeer::JackPeer (const std::string& name, Kind kind, const std::string& deviceName)
{
    client = jack_client_open (name.c_str(), JackNoStartServer, nullptr);
    if (client == nullptr)
        throw std::runtime_error ("no JACK server");

    const unsigned long physical = kind == Kind::hardware ? JackPortIsPhysical : 0;
    in = jack_port_register (client, "in", JACK_DEFAULT_MIDI_TYPE, JackPortIsInput | physical, 0);
    out = jack_port_register (client, "out", JACK_DEFAULT_MIDI_TYPE, JackPortIsOutput | physical, 0);
    if (! deviceName.empty())
    {
        jack_port_set_alias (in, (deviceName + ":midi/playback_1").c_str());
        jack_port_set_alias (out, (deviceName + ":midi/capture_1").c_str());
    }
    jack_set_process_callback (
        client,
        [] (jack_nframes_t frames, void* self) { return static_cast<JackPeer*> (self)->process (frames); },
        this);
    jack_activate (client);
}

JackPeer::~JackPeer()
{
    jack_client_close (client);
}

bool JackPeer::waitForPort (const std::string& name)
{
    return waitFor ([&] { return jack_port_by_name (client, name.c_str()) != nullptr; });
}

bool JackPeer::waitUntilGone (const std::string& name)
{
    return waitFor ([&] { return jack_port_by_name (client, name.c_str()) == nullptr; });
}

bool JackPeer::connect (const std::string& from, const std::string& to)
{
    if (! waitForPort (from) || ! waitForPort (to)
        || ! waitFor ([&] { return jack_connect (client, from.c_str(), to.c_str()) == 0; }))
        return false;
    // The connection takes effect with the next period. What is sent before is lost.
    const auto then = periods.load() + 3;
    return waitFor ([&] { return periods.load() >= then; });
}

void JackPeer::send (Bytes message)
{
    const Lock hold (lock);
    outgoing.push_back (std::move (message));
}

bool JackPeer::waitUntilSent()
{
    const auto isSent = [this]
    {
        const Lock hold (lock);
        return outgoing.empty();
    };
    if (! waitFor (isSent))
        return false;
    const auto then = periods.load() + 3;
    return waitFor ([&] { return periods.load() >= then; });
}

Bytes JackPeer::receive (std::chrono::milliseconds longest)
{
    Lock hold (lock);
    if (! arrived.wait_for (hold, longest, [this] { return ! incoming.empty(); }))
        return {};
    auto message = std::move (incoming.front());
    incoming.pop_front();
    return message;
}

int JackPeer::process (uint32_t frames)
{
    auto* source = jack_port_get_buffer (in, frames);
    auto* target = jack_port_get_buffer (out, frames);
    jack_midi_clear_buffer (target);

    const Lock hold (lock);
    jack_midi_event_t event;
    for (uint32_t i = 0; jack_midi_event_get (&event, source, i) == 0; ++i)
        incoming.emplace_back (event.buffer, event.buffer + event.size);
    constexpr uint32_t oneMillisecond = 48;
    for (uint32_t frame = 0; frame < frames && ! outgoing.empty(); frame += oneMillisecond)
    {
        const auto& message = outgoing.front();
        auto* place = jack_midi_event_reserve (target, frame, message.size());
        if (place == nullptr && frame > 0)
            break; // there is room in the next period
        if (place != nullptr)
            std::copy (message.begin(), message.end(), place);
        outgoing.pop_front();
    }
    arrived.notify_all();
    ++periods;
    return 0;
}

} // namespace support
