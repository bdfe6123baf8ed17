#pragma once

#include "platform/lock.h"
#include "support/LaunchedProgram.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <vector>

struct _jack_client;
struct _jack_port;

namespace support
{

using Bytes = std::vector<uint8_t>;

// Runs a JACK server without sound hardware. While this object lives, the test and all programs that it
// starts use this server.
//
// Don't kill clients, and end them one after the other. The server runs in its synchronous mode, because only
// that mode loses no message. In this mode a killed client stops the server for seconds.
class JackServer
{
public:
    enum class Start
    {
        now,
        later
    };

    // If a client needs longer than `patience` for a period, the server goes on without it. The client's MIDI
    // of this time is lost in both directions. On a busy computer a client may need more than 5 seconds. A
    // killed client always uses up this time.
    explicit JackServer (Start = Start::now, std::chrono::seconds patience = std::chrono::seconds (5));
    ~JackServer();

    JackServer (const JackServer&) = delete;
    JackServer& operator= (const JackServer&) = delete;

    // Returns when clients can connect. Does nothing if the server runs already.
    void start (unsigned framesInAPeriod = 1024);
    void stop();

    // Suspends the server, so that it answers no client until goOn() or stop().
    void freeze();
    void goOn();

    // Waits up to 20 s for a port such as "TarvNet:Synth 1". Looks for it from another process.
    static bool waitForPort (const std::string& name);

private:
    const std::chrono::milliseconds patience;
    int reservation = -1; // the locked file that reserves the name
    std::string name, previousName;
    std::unique_ptr<LaunchedProgram> server;
};

// Another program at the server, with the ports "NAME:in" and "NAME:out". It sends and receives messages
// unchanged. With Kind::hardware it plays a MIDI device, which the hub lists among the devices.
//
// A peer must not outlive its server, because JACK keeps one view of the server for all clients of a process.
class JackPeer
{
public:
    enum class Kind
    {
        program,
        hardware
    };

    // `deviceName` is the name by which users know a device. Several devices can have the same one.
    explicit JackPeer (const std::string& name, Kind = Kind::program, const std::string& deviceName = {});
    ~JackPeer();

    JackPeer (const JackPeer&) = delete;
    JackPeer& operator= (const JackPeer&) = delete;

    // Connects two ports once both exist. Returns false if one doesn't appear within 20 s.
    bool connect (const std::string& from, const std::string& to);
    bool waitForPort (const std::string& name);
    bool waitUntilGone (const std::string& name);

    // Queues a message. The queue is sent during the next periods, one message in each millisecond.
    void send (Bytes message);
    bool waitUntilSent();

    // Returns the next message, or an empty one after the timeout.
    Bytes receive (std::chrono::milliseconds longest = std::chrono::seconds (20));

private:
    int process (uint32_t frames);

    _jack_client* client = nullptr;
    _jack_port *in = nullptr, *out = nullptr;
    std::atomic<unsigned> periods{ 0 };

    Mutex lock;
    Condition arrived;
    std::deque<Bytes> outgoing, incoming;
};

} // namespace support
