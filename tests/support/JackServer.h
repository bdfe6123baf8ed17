#pragma once

#include "platform/lock.h"
#include "support/JackTool.h"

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

// A JACK server of the test's own, without sound hardware. While this object lives, the test and all
// programs that it starts use this server.
//
// Clients must end one after the other: with the server's synchronous mode, which alone loses no message, a
// killed client stops it for seconds.
class JackServer
{
public:
    enum class Start
    {
        now,
        later
    };

    // A client that takes longer than the patience for a period loses it: what it had to say, or hear, in
    // this time. A busy computer may hold it up for longer than 5 seconds; a killed client does so always.
    explicit JackServer (Start = Start::now, std::chrono::seconds patience = std::chrono::seconds (5));
    ~JackServer();

    JackServer (const JackServer&) = delete;
    JackServer& operator= (const JackServer&) = delete;

    // Returns when clients can connect. Does nothing while it runs.
    void start (unsigned framesInAPeriod = 1024);
    void stop();

    // From now on it answers nobody, until it goes on or is stopped.
    void freeze();
    void goOn();

    // Waits up to 20 s for a port like "TarvNet:Synth 1", seen from outside of this process.
    static bool waitForPort (const std::string& name);

private:
    const std::chrono::milliseconds patience;
    int reservation = -1; // of the name
    std::string name, previousName;
    std::unique_ptr<JackTool> server;
};

// Another program at the server, with the ports "NAME:in" and "NAME:out", that sends and receives exact
// bytes. It can play a hardware device, whose ports the program then finds among the MIDI devices.
//
// No peer may outlive its server: JACK keeps one view of the server for all clients of a process.
class JackPeer
{
public:
    enum class Kind
    {
        program,
        hardware
    };

    // A device may be known to people by another name, which several can have.
    explicit JackPeer (const std::string& name, Kind = Kind::program, const std::string& deviceName = {});
    ~JackPeer();

    JackPeer (const JackPeer&) = delete;
    JackPeer& operator= (const JackPeer&) = delete;

    // Connects any two ports once both are there. False when one did not come in 20 s.
    bool connect (const std::string& from, const std::string& to);
    bool waitForPort (const std::string& name);
    bool waitUntilGone (const std::string& name);

    // Goes out with the next period, one message in each millisecond.
    void send (Bytes message);
    bool waitUntilSent();

    // The next message; empty when none came in this time.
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
