// What a session of Network MIDI 2.0 costs: this program plays to a second one on the same computer, which
// plays back what it gets. A message passes two managers and two sessions on its way there, and again on its
// way back.
#include "foundation/AutoDelete.h"
#include "midi/master/KsMasterBase.h"
#include "midi/ports/MIDIDeviceRequester.h"
#include "midi/ports/MidiManager.h"
#include "midi/routing/MIDIAliasManager.h"
#include "midi/routing/MIDIRouter.h"
#include "platform/sockets.h"
#include "transports/netmidi2/M2Net_MMInit.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <netinet/in.h>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <vector>

using namespace Tr;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Tarv::BNetAddress;

namespace
{

MIDIAlias* findAlias (const std::string& name, int direction)
{
    return MIDIAliasManager::instance()->findAlias (name.c_str(), direction, true);
}

struct RunningMaster : KsMasterBase
{
    RunningMaster() { setPhase (running); }
};

M2NetClientFactory& startHub (const char* name)
{
    static M2Net_MMInit families;
    MidiManager::registerInitializer (&families);
    auto* const clients = M2NetClientFactory::getInstance();
    auto* const hosts = M2NetHostFactory::getInstance();
    clients->setDiscoveryEnabled (false);
    clients->setLocalEndpointName (name);
    hosts->setDiscoverable (false);
    hosts->setAllowAllConnections (true);
    MidiManager::instance()->logPortChanges = false;
    MidiManager::instance()->setStopped (false);
    static const RunningMaster master; // Families wait for it.
    clients->start();
    hosts->start();
    return *clients;
}

int openBare (int port)
{
    const int socket = ::socket (AF_INET, SOCK_DGRAM, 0);
    const auto address = BNetAddress::makeLocalhost (static_cast<uint16_t> (port));
    return bind (socket, address.record(), address.recordLength()) == 0 ? socket : -1;
}

constexpr int barePort = 17100;

int runPeer()
{
    startHub ("Peer");
    const auto host =
        M2NetHostFactory::getInstance()->getOrCreateHost (M2NetHost::mainHost, "Peer", "peer-id", false);
    MIDIRouter::instance()->addRoute (findAlias ("From Bench", MIDIAlias::input),
                                      findAlias ("To Bench", MIDIAlias::output));
    const int socket = openBare (barePort);
    std::printf ("port %d\n", host->getPort());
    std::fflush (stdout);
    char bytes[100];
    sockaddr_in from{};
    socklen_t length = sizeof from;
    for (;;)
    {
        const auto size =
            recvfrom (socket, bytes, sizeof bytes, 0, reinterpret_cast<sockaddr*> (&from), &length);
        if (size < 4)
            return 0;
        sendto (socket, bytes, static_cast<size_t> (size), 0, reinterpret_cast<sockaddr*> (&from), length);
    }
}

std::atomic<Clock::rep> arrival{ 0 };
std::atomic<int> inOrder{ 0 }, wrong{ 0 };

struct Ear : MIDIMessageListener
{
    void receive (MIDIAlias*, MIDIMessage& message, bool&) override
    {
        if (message.data[0] == 0x90)
            arrival = Clock::now().time_since_epoch().count();
        else if ((message.data[1] | message.data[2] << 7) == (inOrder & 16383))
            ++inOrder;
        else
            ++wrong;
    }
};

// Median of one note each millisecond, in microseconds.
void measure (std::vector<double>& times, const std::function<void()>& send)
{
    for (int i = 0; i < 500; ++i)
    {
        const auto begin = Clock::now();
        arrival = 0;
        send();
        std::this_thread::sleep_until (begin + 1ms);
        while (arrival == 0 && Clock::now() - begin < 5s)
            std::this_thread::sleep_for (50us);
        times.push_back (
            std::chrono::duration<double, std::micro> (Clock::duration (arrival) - begin.time_since_epoch())
                .count());
    }
}

double median (std::vector<double>& times)
{
    std::nth_element (times.begin(), times.begin() + static_cast<long> (times.size() / 2), times.end());
    return times[times.size() / 2];
}

int measureAll()
{
    const auto command = std::filesystem::read_symlink ("/proc/self/exe").string() + " peer";
    auto* const peer = popen (command.c_str(), "r");
    int port = 0;
    if (peer == nullptr || std::fscanf (peer, "port %d", &port) != 1)
        return 1;

    auto& clients = startHub ("Bench");
    auto* const midi = MidiManager::instance();
    Ear ear;
    midi->addMessageListener (&ear);
    const auto device =
        clients.addManualDevice (BNetAddress::makeLocalhost (static_cast<uint16_t> (port)), "Peer", {});
    device->connect();
    auto* const target = findAlias ("To Peer", MIDIAlias::output);
    MIDIDeviceRequester requester;
    MIDIAliasList inputs, outputs;
    inputs.add (findAlias ("From Peer", MIDIAlias::input));
    outputs.add (target);
    midi->setRequestedAliases (&requester, inputs, outputs);
    const auto play = [&] (uint8_t status, int number)
    {
        const uint8_t bytes[] = { status, static_cast<uint8_t> (number & 127),
                                  static_cast<uint8_t> (number >> 7 & 127) };
        MIDIMessage message (bytes, 3);
        midi->sendToAlias (target, message);
    };
    for (int i = 0; i < 200 && arrival == 0; ++i, std::this_thread::sleep_for (50ms))
        play (0x90, 200);
    if (arrival == 0)
    {
        std::printf ("no answer: %s\n", device->getStatusText().c_str());
        return 1;
    }
    std::this_thread::sleep_for (500ms);

    const int bare = openBare (0);
    const auto echo = BNetAddress::makeLocalhost (barePort);
    const timeval patience{ 0, 100000 };
    setsockopt (bare, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    std::atomic<bool> isOver{ false };
    std::thread listener (
        [&]
        {
            char bytes[100];
            while (! isOver)
                if (recv (bare, bytes, sizeof bytes, 0) == 4)
                    arrival = Clock::now().time_since_epoch().count();
        });
    std::vector<double> ours, others;
    for (int turn = 0; turn < 20; ++turn) // so that a busy machine slows both alike
    {
        measure (others, [&] { sendto (bare, "note", 4, 0, echo.record(), echo.recordLength()); });
        measure (ours, [&] { play (0x90, 200); });
    }
    const auto oursMedian = median (ours), otherMedian = median (others);
    std::printf ("a note there and back: %.0f us, a bare datagram: %.0f us, ratio %.2f\n", oursMedian,
                 otherMedian, oursMedian / otherMedian);

    constexpr int messageCount = 100000;
    auto next = Clock::now();
    for (int i = 0; i < messageCount; ++i)
    {
        play (0xE0, i);
        if (i % 10 == 9)
            std::this_thread::sleep_until (next += 1ms);
    }
    for (int i = 0; i < 100 && inOrder + wrong < messageCount; ++i)
        std::this_thread::sleep_for (50ms);
    std::printf ("10,000 messages a second: %d of %d came back in order, %d wrong\n", inOrder.load(),
                 messageCount, wrong.load());
    midi->messageListeners.remove (&ear);
    sendto (bare, "", 1, 0, echo.record(), echo.recordLength()); // ends the peer
    pclose (peer);
    isOver = true;
    listener.join();
    return 0;
}

} // namespace

int main (int count, char**)
{
    platform::startSockets();
    const int result = count > 1 ? runPeer() : measureAll();
    Tarv::AutoDelete::deleteAll();
    return result;
}
