#pragma once

#include "platform/linux/jack_port.h"

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <jack/jack.h>
#include <memory>
#include <mutex>
#include <semaphore.h>
#include <string>
#include <vector>

namespace platform
{

// This program at the JACK server: its one client, and the thread "JACK", which finds the server when it comes,
// publishes all ports again when it comes back, and sees who connects and leaves.
//
// JACK's own thread only moves bytes between its buffers and the rings of the ports. It reads the list of
// ports through one atomic pointer and never waits.
class JackMidi
{
public:
    static JackMidi& instance(); // Starts with the first call and ends with the program.

    // The server has the port when `add` returns, unless that failed. What a port still has to send goes out
    // before it leaves: `remove` waits for that, but not on the thread "MIDI". Hold no lock that a receiver
    // takes.
    void add (const std::shared_ptr<JackPort>&);
    void remove (const std::shared_ptr<JackPort>&);

    // Waits for the first attempt to reach the server.
    bool isConnected();
    std::string clientName();

    struct PhysicalPort
    {
        std::string name, alias;
    };

    // The MIDI ports of the hardware, those to read from or those to write to. None without a server.
    std::vector<PhysicalPort> physicalPorts (bool readable);

    // Runs on the thread "JACK" when ports of the server, or the server itself, came or went, and when a port
    // lost its device.
    void setPortsChanged (std::function<void (bool isDeviceLost)>);

private:
    struct PublishedPort
    {
        jack_port_t* port;
        std::shared_ptr<JackPort> owner;
    };

    struct Connection
    {
        jack_port_id_t ports[2];
        bool isNew;
    };

    using PublishedPorts = std::vector<PublishedPort>;
    using Ports = std::vector<std::shared_ptr<JackPort>>;

    JackMidi();

    void publish(); // makes the server have the wanted ports

    // The thread "JACK": jack_midi_server.cpp
    void keepConnected();
    void waitForChores();
    void connect();
    void leaveServer();
    void closeClient();
    void noticeConnections();

    // With clientLock held
    void setCallbacks();
    void count (const Connection&);
    void unregisterUnwanted (const Ports& now);
    void registerAdded (const Ports& now);
    jack_port_t* registerPort (const JackPort&);
    void waitUntil (const std::function<bool()>& isTrue) const; // for some periods at most
    void waitUntilSent (const JackPort&) const;
    void unregisterPort (jack_port_t*);
    void replacePublished (PublishedPorts);

    void noticeChange(); // of ports or connections, on any thread

    // JACK's thread
    void exchangeAll (uint32_t frames);
    void beginPeriod (uint32_t frames);

    std::mutex clientLock; // Held for every call of JACK, and while no receiver runs.
    jack_client_t* client = nullptr;
    std::unique_ptr<const PublishedPorts> published = std::make_unique<const PublishedPorts>();

    std::atomic<const PublishedPorts*> current{ nullptr }; // what JACK's thread shall use
    std::atomic<const PublishedPorts*> inUse{ nullptr };   // what it is using now
    std::atomic<uint64_t> periods{ 1 };
    std::atomic<uint64_t> graphChange{ 0 }; // the period in which somebody last changed ports or connections
    std::atomic<bool> isGraphSettled{ true };
    double clockDifference = 0; // from JACK's clock to the steady one; JACK's thread alone uses this and...
    JackPeriod period;          // ...the one that is running

    std::mutex lock; // Guards what follows; held for moments only.
    std::shared_ptr<const Ports> wanted = std::make_shared<const Ports>();
    std::vector<Connection> connections; // made and cut since the last look
    std::string name = "TarvNet";
    bool hasTried = false;
    std::condition_variable changed; // for the last one

    sem_t chores;
    std::atomic<bool> ending{ false }, serverEnded{ false }, connected{ false }, publishWanted{ false };
    std::atomic<bool> isDeviceLost{ false };
    std::atomic<int64_t> portNotice{ 0 }; // when the server last told of a port; 0: nothing to do
    int64_t nextAttempt = 0;
    Callee<std::function<void (bool)>> portsChanged;
};

} // namespace platform
