#pragma once

#include "platform/linux/midi/jack_port.h"
#include "platform/linux/midi/midi_device_list.h"
#include "platform/lock.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <jack/jack.h>
#include <memory>
#include <semaphore.h>
#include <string>
#include <vector>

namespace platform
{

// This program at the JACK server: its one client, and the thread "JACK". That one finds the server when it
// comes, gives it our ports, and sees which devices and programs come and go. It alone calls the server,
// since that may stand still for as long as it likes. Any other thread may call what is public here, and
// waits for a moment at most.
//
// JACK's own thread only moves bytes between its buffers and the rings of the ports. It reads the list of
// ports through one atomic pointer and never waits.
class JackMidi
{
public:
    static JackMidi& instance(); // Starts with the first call and ends with the program.

    // The server gets the port, or loses it, soon afterwards. What a port still has to send goes out before
    // it leaves.
    void add (const std::shared_ptr<JackPort>&);
    void remove (const std::shared_ptr<JackPort>&);

    // For a port with a device: false when the server refuses the connection, or has ended. One that stands
    // still is waited for, but not longer than 1 s: then it connects the device when it goes on, and the port
    // has no room until then.
    bool waitForDevice (const JackPort&);

    // The first one waits for the first attempt to reach the server.
    bool isConnected();
    std::string clientName();

    // The devices that only the server has.
    std::vector<MidiDevice> devices (bool inputs);
    std::string portOfDevice (bool inputs, const std::string& id); // empty when it is away

    // Those devices of the kernel that the server has for itself.
    std::vector<RawMidiPort> rawPorts (bool inputs);

    // Runs on the thread "JACK" when devices of the server, or the server itself, came or went, and when a
    // port lost its device.
    void setPortsChanged (std::function<void()>);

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

    // The thread "JACK", which all functions up to the next line run on. In jack_midi_server.cpp: the server,
    // and who is there.
    void run();
    void keepConnected();
    void waitForChores();
    void connect();
    void setCallbacks();
    void leaveServer();
    void closeClient();
    void noticeConnections();
    void count (const Connection&);
    bool updateDevices(); // False when nothing changed.

    std::shared_ptr<const Ports> getWanted();

    // In jack_midi_ports.cpp: our ports there
    void publish(); // makes the server have the wanted ports
    void unregisterUnwanted (const Ports& now);
    void registerAdded (const Ports& now);
    jack_port_t* registerPort (const JackPort&);
    void unregister (jack_port_t*);
    void waitUntil (const std::function<bool()>& isTrue) const; // for some periods at most
    void waitUntilSent (const PublishedPorts&) const;
    void replacePublished (PublishedPorts);

    // The library's thread that brings notices. It may be cancelled in their callers, which must have nothing
    // to clean up then: so these never become a part of them.
    [[gnu::noinline]] void holdNotices (jack_port_id_t renamed);
    [[gnu::noinline]] void addConnection (const Connection&);

    // JACK's thread
    void exchangeAll (uint32_t frames);
    void beginPeriod (uint32_t frames);

    // How `unregister` and `holdNotices` wait for each other.
    enum class Leaving
    {
        isNamed, // The thread that brings notices shall stay in that one.
        isHeld,  // It does.
        goes
    };

    std::atomic<Leaving> leaving{ Leaving::goes };
    std::atomic<const jack_port_t*> leavingPort{ nullptr };

    int ownThread = 0; // its number
    jack_client_t* client = nullptr;
    std::unique_ptr<const PublishedPorts> published = std::make_unique<const PublishedPorts>();
    int64_t nextAttempt = 0;
    MidiDeviceList inputs, outputs;

    std::atomic<const PublishedPorts*> current{ nullptr }; // what JACK's thread shall use
    std::atomic<const PublishedPorts*> inUse{ nullptr };   // what it is using now
    std::atomic<uint64_t> periods{ 1 };
    std::atomic<int64_t> lastNotice{ 0 };      // when the server last told of the graph
    std::atomic<bool> isFreewheeling{ false }; // The server computes faster than time.
    double clockDifference = 0; // from JACK's clock to the steady one; JACK's thread alone uses this and...
    JackPeriod period;          // ...the one that is running

    Mutex lock; // Held for moments only.
    std::shared_ptr<const Ports> wanted GUARDED_BY (lock) = std::make_shared<const Ports>();
    std::vector<Connection> connections GUARDED_BY (lock); // made and cut since the last look
    std::string name GUARDED_BY (lock) = "TarvNet";
    bool hasTried GUARDED_BY (lock) = false;
    Condition changed; // for the last one, and for ports that wait for their device

    sem_t chores;
    std::atomic<bool> ending{ false }, serverEnded{ false }, connected{ false };
    std::atomic<bool> isDeviceLost{ false };
    std::atomic<int64_t> portNotice{ 0 }; // when the server last told of a port; 0: nothing to do
    Callee<std::function<void()>> portsChanged;
};

} // namespace platform
