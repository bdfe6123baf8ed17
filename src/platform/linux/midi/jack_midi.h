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

// This program's only client of the JACK server, and the thread "JACK". That thread connects to the server
// when one runs, registers our ports there, and notices devices and programs that come and go. No other
// thread calls the server, because such a call may block for any time. The public functions are thread-safe
// and wait for 1 s at most.
//
// JACK's realtime thread only moves bytes between its buffers and the rings of the ports. It reads the list
// of ports through one atomic pointer and never waits.
class JackMidi
{
public:
    static JackMidi& instance(); // Starts with the first call and ends with the program.

    // The thread "JACK" registers or unregisters the port soon afterwards. Before a port is unregistered, it
    // sends what still waits there.
    void add (const std::shared_ptr<JackPort>&);
    void remove (const std::shared_ptr<JackPort>&);

    // Call this after `add` for a port with a device. Returns false if the server refuses the connection or
    // has ended. If the server doesn't respond within 1 s, this returns true. Then the device is connected
    // when the server responds again, and the port has no room until then.
    bool waitForDevice (const JackPort&);

    // The first call waits up to 0.3 s for the first attempt to connect to the server.
    bool isConnected();
    std::string clientName();

    // Returns the devices that only the server has.
    std::vector<MidiDevice> devices (bool inputs);
    std::string portOfDevice (bool inputs, const std::string& id); // empty if the device is absent

    // Returns those devices of the kernel that the server has opened for itself.
    std::vector<RawMidiPort> rawPorts (bool inputs);

    // The function is called on the thread "JACK" when the server or its devices have come or gone, and when
    // a port has lost its device.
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

    // Called on the thread "JACK". In jack_midi_server.cpp: the server, its devices and connections.
    void run();
    void keepConnected();
    void waitForChores();
    void connect();
    void setCallbacks();
    void leaveServer();
    void closeClient();
    void noticeConnections();
    void count (const Connection&);
    bool updateDevices(); // returns false if nothing changed

    std::shared_ptr<const Ports> getWanted();

    // Called on the thread "JACK". In jack_midi_ports.cpp: our ports at the server.
    void publish(); // registers and unregisters ports, so that the server has the wanted ones
    void unregisterUnwanted (const Ports& now);
    void registerAdded (const Ports& now);
    jack_port_t* registerPort (const JackPort&);
    void unregister (jack_port_t*);
    void waitUntil (const std::function<bool()>& isTrue) const; // for 0.2 s at most
    void waitUntilSent (const PublishedPorts&) const;
    void replacePublished (PublishedPorts);

    // Called on the notification thread of JACK's library, through `runWhole`. The library may cancel the
    // thread as soon as `runWhole` ends, and the callers must have nothing to clean up then. So these
    // functions must not be inlined there.
    [[gnu::noinline]] void holdNotices (jack_port_id_t renamed);
    [[gnu::noinline]] void addConnection (const Connection&);

    // Called on JACK's realtime thread.
    void exchangeAll (uint32_t frames);
    void beginPeriod (uint32_t frames);

    // How `unregister` and `holdNotices` wait for each other, so that the notification thread doesn't use a
    // port that is being removed.
    enum class Leaving
    {
        isNamed, // `holdNotices` is to hold the notification thread.
        isHeld,  // The notification thread waits there.
        goes
    };

    std::atomic<Leaving> leaving{ Leaving::goes };
    std::atomic<const jack_port_t*> leavingPort{ nullptr };

    int ownThread = 0; // number of the thread "JACK"
    jack_client_t* client = nullptr;
    std::unique_ptr<const PublishedPorts> published = std::make_unique<const PublishedPorts>();
    int64_t nextAttempt = 0;
    MidiDeviceList inputs, outputs;

    std::atomic<const PublishedPorts*> current{ nullptr }; // what JACK's realtime thread is to use
    std::atomic<const PublishedPorts*> inUse{ nullptr };   // what it is using now
    std::atomic<uint64_t> periods{ 1 };
    std::atomic<int64_t> lastNotice{ 0 }; // when the server last reported a change of ports or connections
    std::atomic<bool> isFreewheeling{ false }; // the server runs faster than real time
    // Steady clock minus JACK's clock, in µs; accessed only on JACK's realtime thread.
    double clockDifference = 0;
    JackPeriod period; // the current one; accessed only on JACK's realtime thread

    Mutex lock; // Held for moments only.
    std::shared_ptr<const Ports> wanted GUARDED_BY (lock) = std::make_shared<const Ports>();
    std::vector<Connection> connections GUARDED_BY (lock); // made and cut since `noticeConnections` last ran
    std::string name GUARDED_BY (lock) = "TarvNet";
    bool hasTried GUARDED_BY (lock) = false;
    Condition changed; // for `hasTried`, and for ports that wait for their device

    sem_t chores;
    std::atomic<bool> ending{ false }, serverEnded{ false }, connected{ false };
    std::atomic<bool> isDeviceLost{ false };
    std::atomic<int64_t> portNotice{ 0 }; // when the server last reported a port; 0: nothing to do
    Callee<std::function<void()>> portsChanged;
};

} // namespace platform
