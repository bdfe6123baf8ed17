// Measures what the program's own network protocol costs. This hub plays to others on the same computer, and
// each sends everything back. So each message passes two MIDI managers and two sessions in each direction.
#include "Echo.h"
#include "foundation/AutoDelete.h"
#include "midi/ports/MIDIDeviceRequester.h"
#include "midi/ports/MidiManager.h"
#include "midi/routing/MIDIAliasManager.h"
#include "qtmnp/hub/NetMidiManagerImpl.h"
#include "support/JackServer.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <memory>
#include <netinet/tcp.h>
#include <string>
#include <sys/resource.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <vector>

using namespace Tr;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Tarv::BNetAddress;
using Times = std::vector<double>; // microseconds

namespace
{

// --- A hub that knows only those of this computer ------------------------------------------------------

struct Hub
{
    Hub (const std::string& name, int directoryPort) :
        midi (*MidiManager::instance()),
        net (*NetMidiManagerImpl::getInstance())
    {
        midi.logPortChanges = false;
        midi.setStopped (false);
        net.getServer().loopbackOnly = net.getDirectory()->loopbackOnly = true;
        net.setPort (0);
        net.setServerName (name.c_str());
        net.setCreateRoutes (false);
        net.setAllowAllConnections (true);
        net.getDirectory()->start (directoryPort);
    }

    static MIDIAlias* from (const std::string& peer) { return find ("From " + peer, MIDIAlias::input); }

    static MIDIAlias* to (const std::string& peer) { return find ("To " + peer, MIDIAlias::output); }

    static MIDIAlias* find (const std::string& name, int direction)
    {
        return MIDIAliasManager::instance()->findAlias (name.c_str(), direction, true);
    }

    MidiManager& midi;
    NetMidiManagerImpl& net;
};

// --- Other computers: separate programs ----------------------------------------------------------------

platform::Socket openStream()
{
    const auto socket = platform::openSocket (AF_INET, SOCK_STREAM, 0);
    const int on = 1;
    setsockopt (socket.descriptor(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    return socket;
}

// Sends back what it receives through a bare socket.
void echoBare (int port)
{
    const auto socket = openStream();
    const auto address = BNetAddress::makeLocalhost (static_cast<uint16_t> (port));
    if (connect (socket.descriptor(), address.record(), address.recordLength()) != 0)
        return;
    char bytes[3];
    while (recv (socket.descriptor(), bytes, sizeof bytes, MSG_WAITALL) == sizeof bytes)
        send (socket.descriptor(), bytes, sizeof bytes, 0);
}

struct Deaf : MIDIMessageListener
{
    void receive (MIDIAlias*, MIDIMessage&, bool&) override { std::this_thread::sleep_for (1h); }
};

int runPeer (const std::string& name, int directoryPort, const std::string& kind)
{
    const Hub hub (name, directoryPort);
    Deaf deaf;
    if (kind == "deaf")
        hub.midi.addMessageListener (&deaf);
    const Echo echo ("Bench");
    hub.net.connect ("Bench");
    if (const int barePort = std::atoi (kind.c_str()); barePort > 0)
        echoBare (barePort);
    for (;;)
        pause();
}

// --- Measuring -----------------------------------------------------------------------------------------

double at (Times& times, double part)
{
    if (times.empty())
        return 0;
    const auto place = times.begin() + static_cast<std::ptrdiff_t> (part * double (times.size() - 1));
    std::nth_element (times.begin(), place, times.end());
    return *place;
}

void report (const char* what, Times& times)
{
    std::printf ("%-46s %8.0f %8.0f %8.0f %8.0f\n", what, at (times, 0.5), at (times, 0.99),
                 at (times, 0.999), at (times, 1));
    std::fflush (stdout);
}

// Sends one short message each millisecond, and measures when it comes back.
class Trips
{
public:
    explicit Trips (std::function<void (const uint8_t*)> function) : send (std::move (function)) {}

    void answerCame() { arrival = Clock::now().time_since_epoch().count(); }

    void run (Times& times, int count)
    {
        for (int i = 0; i < count; ++i)
        {
            const auto begin = Clock::now();
            const uint8_t note[] = { 0x90, static_cast<uint8_t> (i & 127), 64 };
            arrival = 0;
            send (note);
            std::this_thread::sleep_until (begin + 1ms);
            while (arrival == 0 && Clock::now() - begin < 5s)
                std::this_thread::sleep_for (50us);
            const auto end = arrival == 0 ? Clock::now() : Clock::time_point (Clock::duration (arrival));
            times.push_back (std::chrono::duration<double, std::micro> (end - begin).count());
        }
    }

private:
    const std::function<void (const uint8_t*)> send;
    std::atomic<Clock::rep> arrival{ 0 };
};

// Receives what comes back from the peers. Each kind of message has its own purpose. Long SysEx comes in
// pieces, with nothing between them.
struct Ear : MIDIMessageListener
{
    void receive (MIDIAlias* alias, MIDIMessage& message, bool&) override
    {
        const auto first = message.data[0];
        if (first == 0xF0 || first == 0xF7 || first < 0x80)
        {
            dump.insert (dump.end(), message.data, message.data + message.length);
            if (dump.back() == 0xF7)
            {
                ++(dump == sysEx ? wholeSysEx : wrong);
                dump.clear();
            }
            return;
        }
        if (! dump.empty())
            ++wrong;
        if (first == 0x90 && (onlyFrom == nullptr || onlyFrom == alias))
            onNote();
        else if ((first & 0xF0) == 0xE0)
        {
            auto& next = counters[first & 0x0F];
            ++((message.data[1] | message.data[2] << 7) == (next & 16383) ? next : wrong);
        }
    }

    std::function<void()> onNote = [] {}; // changed only while no note is under way
    std::atomic<MIDIAlias*> onlyFrom{ nullptr };
    std::array<std::atomic<int>, 16> counters{}; // of the messages that came in their order, by channel
    std::atomic<int> wholeSysEx{ 0 }, wrong{ 0 };
    std::vector<uint8_t> sysEx, dump;
};

bool waitUntil (const std::function<bool()>& isTrue, std::chrono::seconds longest = 20s)
{
    const auto end = Clock::now() + longest;
    while (! isTrue())
    {
        if (Clock::now() > end)
            return false;
        std::this_thread::sleep_for (1ms);
    }
    return true;
}

double processorTime() // of this process, in seconds
{
    rusage used{};
    getrusage (RUSAGE_SELF, &used);
    return double (used.ru_utime.tv_sec + used.ru_stime.tv_sec)
           + double (used.ru_utime.tv_usec + used.ru_stime.tv_usec) / 1e6;
}

void reportIdle (const char* what)
{
    const auto before = processorTime();
    std::this_thread::sleep_for (10s);
    std::printf ("%-46s %8.3f s in 10 s\n", what, processorTime() - before);
}

// --- The bench -----------------------------------------------------------------------------------------

class Bench
{
public:
    Bench() : hub ("Bench", 0)
    {
        // The only server here, because a directory keeps at most 16 servers of one computer.
        hub.net.startServer();
        hub.midi.addMessageListener (&ear);
        ear.sysEx.assign (65536, 0);
        for (size_t i = 0; i < ear.sysEx.size(); ++i)
            ear.sysEx[i] = static_cast<uint8_t> (i * 7 / 5 & 127);
        ear.sysEx.front() = 0xF0;
        ear.sysEx.back() = 0xF7;
    }

    ~Bench() { hub.midi.messageListeners.remove (&ear); }

    // Returns whether the peer sends back what it receives.
    bool addPeer (const std::string& kind = "echo")
    {
        const auto name = "Peer " + std::to_string (peers.size() + 1);
        peers.push_back (std::make_unique<support::LaunchedProgram> (std::vector<std::string>{
            "/proc/self/exe", name, std::to_string (hub.net.getDirectory()->getPort()), kind }));
        inputs.add (Hub::from (name));
        outputs.add (Hub::to (name));
        hub.midi.setRequestedAliases (&requester, inputs, outputs);
        std::atomic<bool> heard{ false };
        ear.onlyFrom = Hub::from (name);
        ear.onNote = [&] { heard = true; };
        const bool answers = waitUntil (
            [&]
            {
                play (Hub::to (name), { 0x90, 1, 1 });
                return heard
                       || (kind == "deaf"
                           && hub.net.isDeviceActive (Tr::Peers::instance()->findByText (name.c_str())));
            });
        std::this_thread::sleep_for (100ms); // waits for answers that are still under way
        ear.onNote = [] {};
        return answers;
    }

    void play (MIDIAlias* alias, const std::vector<uint8_t>& bytes) const
    {
        MIDIMessage message (bytes.data(), static_cast<int> (bytes.size()));
        hub.midi.sendToAlias (alias, message);
    }

    // The two alternate, so that a busy computer slows both equally.
    void measureTrips (const platform::Socket& bare)
    {
        auto* peer = Hub::to ("Peer 1");
        Trips ours ([&] (const uint8_t* note) { play (peer, { note, note + 3 }); });
        Trips others ([&] (const uint8_t* note) { send (bare.descriptor(), note, 3, 0); });
        ear.onNote = [&] { ours.answerCame(); };
        std::thread listener (
            [&]
            {
                char bytes[3];
                while (recv (bare.descriptor(), bytes, sizeof bytes, MSG_WAITALL) == sizeof bytes)
                    others.answerCame();
            });
        Times ourTimes, bareTimes, busyTimes;
        for (int turn = 0; turn < 20; ++turn)
        {
            others.run (bareTimes, 500);
            ours.run (ourTimes, 500);
        }
        shutdown (bare.descriptor(), SHUT_RDWR);
        listener.join();

        std::atomic<bool> isOver{ false };
        int sent = 0;
        std::thread dump (
            [&]
            {
                for (; ! isOver; ++sent, std::this_thread::sleep_for (10ms))
                    play (peer, ear.sysEx);
            });
        ours.run (busyTimes, 10000);
        isOver = true;
        dump.join();
        const bool allCame = waitUntil ([&] { return ear.wholeSysEx == sent; });
        ear.onNote = [] {};

        report ("bare TCP echo", bareTimes);
        report ("a note there and back", ourTimes);
        report ("the same beside SysEx of 64 KiB every 10 ms", busyTimes);
        std::printf ("median against the bare echo: %.2f. SysEx: %d of %d came back whole, %d wrong%s\n",
                     at (ourTimes, 0.5) / at (bareTimes, 0.5), ear.wholeSysEx.load(), sent, ear.wrong.load(),
                     allCame ? "" : ": LOSS");
    }

    void measureSpeed (int threadCount)
    {
        constexpr int messageCount = 100000;
        for (auto& counter : ear.counters)
            counter = 0;
        ear.wrong = 0;
        const int each = messageCount / threadCount;
        const auto begin = Clock::now();
        std::vector<std::thread> threads;
        for (int channel = 0; channel < threadCount; ++channel)
            threads.emplace_back (
                [&, channel]
                {
                    for (int i = 0; i < each; ++i)
                        play (Hub::to ("Peer 1"),
                              { static_cast<uint8_t> (0xE0 | channel), static_cast<uint8_t> (i & 127),
                                static_cast<uint8_t> (i >> 7 & 127) });
                });
        for (auto& thread : threads)
            thread.join();
        const auto count = [&]
        {
            int sum = 0;
            for (const auto& counter : ear.counters)
                sum += counter;
            return sum;
        };
        waitUntil ([&] { return count() + ear.wrong >= messageCount; }, 10s);
        const std::chrono::duration<double> time = Clock::now() - begin;
        std::printf ("%d threads: %.0f messages a second there and back, %d of %d in order, %d wrong\n",
                     threadCount, count() / time.count(), count(), messageCount, ear.wrong.load());
    }

    // The last peer reads nothing. A note for all peers is timed until the last of the others has answered.
    void measureFanOut()
    {
        std::atomic<int> answers{ 0 };
        const int others = outputs.size() - 1;
        ear.onlyFrom = nullptr;
        std::chrono::duration<double, std::milli> longestCall{ 0 };
        Trips trips (
            [&] (const uint8_t* note)
            {
                answers = 0;
                MIDIMessage message (note, 3);
                const auto begin = Clock::now();
                hub.midi.sendToAliases (outputs, message);
                longestCall = std::max<decltype (longestCall)> (longestCall, Clock::now() - begin);
            });
        ear.onNote = [&]
        {
            if (++answers == others)
                trips.answerCame();
        };
        Times quiet, jammed;
        trips.run (quiet, 5000);
        std::atomic<bool> isOver{ false };
        std::thread flood (
            [&]
            {
                while (! isOver && hub.net.isDeviceActive (Tr::Peers::instance()->findByText ("Peer 8")))
                    play (outputs[others], ear.sysEx);
            });
        trips.run (jammed, 5000);
        isOver = true;
        flood.join();
        ear.onNote = [] {};
        report ("to 8 peers, back from 7, one reads nothing", quiet);
        report ("the same while its buffers fill up", jammed);
        std::printf ("It held the player up for at most %.1f ms.\n", longestCall.count());
    }

    void killPeers()
    {
        for (const auto& peer : peers)
            peer->end (SIGKILL);
    }

private:
    Hub hub;
    Ear ear;
    MIDIDeviceRequester requester;
    MIDIAliasList inputs, outputs;
    std::vector<std::unique_ptr<support::LaunchedProgram>> peers;
};

int measure()
{
    const auto listener = openStream();
    const auto any = BNetAddress::makeLocalhost (0);
    sockaddr_in bound{};
    socklen_t length = sizeof bound;
    if (bind (listener.descriptor(), any.record(), any.recordLength()) != 0
        || listen (listener.descriptor(), 1) != 0)
        return 1;
    getsockname (listener.descriptor(), reinterpret_cast<sockaddr*> (&bound), &length);

    Bench bench;
    if (! bench.addPeer (std::to_string (ntohs (bound.sin_port))))
        return 1;
    const platform::Socket bare (accept (listener.descriptor(), nullptr, nullptr));
    const int on = 1;
    setsockopt (bare.descriptor(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);

    std::printf ("%-46s %8s %8s %8s %8s\n", "microseconds", "median", "99 %", "99.9 %", "worst");
    bench.measureTrips (bare);
    for (const int threads : { 1, 4 })
        bench.measureSpeed (threads);

    for (int i = 2; i <= 8; ++i)
        if (! bench.addPeer (i == 8 ? "deaf" : "echo"))
            return 1;
    bench.measureFanOut();

    for (int i = 9; i <= 21; ++i)
        if (! bench.addPeer())
            return 1;
    reportIdle ("processor time of 20 idle sessions");
    bench.killPeers();
    reportIdle ("after their peers were killed");
    return 0;
}

} // namespace

int main (int count, char** arguments)
{
    platform::startSockets();
    if (count == 4)
        return runPeer (arguments[1], std::atoi (arguments[2]), arguments[3]);
    const int result = measure();
    Tarv::AutoDelete::deleteAll();
    return result;
}
