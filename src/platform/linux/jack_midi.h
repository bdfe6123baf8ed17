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
#include <thread>
#include <vector>

namespace platform
{

// This program at the JACK server: its one client and the thread "MIDI", on which everything arrives.
// Finds the server when it comes, and publishes all ports again when it comes back.
//
// JACK's own thread only moves bytes between its buffers and the rings of the ports. It reads the list of
// ports through one atomic pointer and never waits.
class JackMidi
{
public:
    static JackMidi& instance(); // Starts with the first call and ends with the program.

    // `add` and `remove` say which ports the server shall have, and never wait; `publish` makes it so. What a
    // port still has to send goes out before it leaves. Hold no lock that a callback takes during `publish`.
    void add (std::shared_ptr<JackPort>);
    bool remove (const std::shared_ptr<JackPort>&); // false: it had left already
    void publish();

    // Waits for the first attempt to reach the server.
    bool isConnected();

    struct PhysicalPort
    {
        std::string name, alias;
    };

    // The MIDI ports of the hardware, those to read from or those to write to. None without a server.
    std::vector<PhysicalPort> physicalPorts (bool readable);

    // Runs on the thread "MIDI" when ports of the server, or the server itself, came or went.
    void setPortsChanged (std::function<void()>);

    void runLater (std::function<void()> task); // on the thread "MIDI"
    void wake();                                // messages that were refused are offered again

private:
    struct PublishedPort
    {
        jack_port_t* port;
        std::shared_ptr<JackPort> owner;
    };

    using PublishedPorts = std::vector<PublishedPort>;
    using Ports = std::vector<std::shared_ptr<JackPort>>;

    JackMidi();
    void shutDown();

    // On the thread "MIDI"
    void runThread();
    void waitForWork();
    void deliverAll();
    void connect();
    void leaveServer();
    void closeClient();

    // With clientLock held
    void unregisterRemoved (const Ports& now);
    void registerAdded (const Ports& now);
    jack_port_t* registerPort (const JackPort&);
    void waitUntil (const std::function<bool()>& isTrue) const; // for some periods at most
    void waitUntilSent (const JackPort&) const;
    void replacePublished (PublishedPorts);

    void exchangeAll (uint32_t frames); // on JACK's thread

    std::mutex clientLock; // Held for every call of JACK, and while no callback runs.
    jack_client_t* client = nullptr;
    std::unique_ptr<const PublishedPorts> published = std::make_unique<const PublishedPorts>();

    std::atomic<const PublishedPorts*> current{ nullptr }; // what JACK's thread shall use
    std::atomic<const PublishedPorts*> inUse{ nullptr };   // what it is using now
    std::atomic<uint64_t> cycles{ 1 };
    std::atomic<double> microsecondsPerFrame{ 0 };

    std::mutex lock; // Guards the next four; held for moments only.
    std::shared_ptr<const Ports> wanted = std::make_shared<const Ports>();
    std::vector<std::function<void()>> tasks;
    std::function<void()> portsChanged;
    bool hasTried = false, hasEnded = false;
    std::condition_variable changed; // for the last two

    sem_t work;
    std::atomic<bool> ending{ false }, serverEnded{ false }, connected{ false };
    std::atomic<int64_t> portNotice{ 0 }; // when the server last told of a port; 0: nothing to do
    int64_t nextAttempt = 0;
    std::thread thread;
};

} // namespace platform
