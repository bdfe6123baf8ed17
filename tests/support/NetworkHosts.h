#pragma once

#include "support/HostProcess.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace support
{

// The path of a script in this folder that plays another's program.
std::string scriptPath (const std::string& name);

// Several computers on one switch, numbered from 0. Each has a name ("host0"), a network card "eth0" with
// an IPv4 and an IPv6 address, working multicast and broadcast, and the loopback interface. No packet
// leaves them. They are network namespaces without a name, so they vanish with the process, however it
// ends.
//
// Start processes before the test has threads of its own: a forked function sees only the thread that
// started it, and the thread sanitizer refuses new threads in it otherwise.
class NetworkHosts
{
public:
    // Empty when hosts can be made here, else what is missing. `./test` and CTest give every test the rights.
    static std::string whyMissing();

    explicit NetworkHosts (int count);
    ~NetworkHosts();

    NetworkHosts (const NetworkHosts&) = delete;
    NetworkHosts& operator= (const NetworkHosts&) = delete;

    static std::string address (int host);  // "10.66.0.1" for host 0
    static std::string address6 (int host); // "fd66::1" for host 0

    static std::string broadcastAddress() { return "10.66.0.255"; }

    // Starts a program with its arguments inside the host; a name without "/" is looked for in PATH.
    std::unique_ptr<HostProcess> start (int host, const std::vector<std::string>& command);

    // Runs a function in a forked process inside the host. Its result is the exit code; a failed
    // expectation of GoogleTest makes it 1.
    std::unique_ptr<HostProcess> start (int host, const std::function<int()>& function);

    // Starts another program's multicast DNS inside the host. zeroconf_peer.py tells how to talk to it. It
    // may say that its services are at another address.
    std::unique_ptr<HostProcess> startZeroconf (int host, const std::string& saidAddress = {});

    // Puts the calling thread, and every thread that it starts meanwhile, into a host. Sockets opened
    // there stay there.
    class Visit
    {
    public:
        Visit (const NetworkHosts& hosts, int host);
        ~Visit();

        Visit (const Visit&) = delete;
        Visit& operator= (const Visit&) = delete;

    private:
        const int network, name; // of the thread's own host
    };

    // The card stays up and keeps its addresses, but has no link.
    void pullCable (int host);
    void plugCable (int host);

    // Nobody reaches anybody, and no card notices: a wireless network with trouble.
    void pauseNetwork();
    void resumeNetwork();

    // "eth1", with an address of its own in the same network. The other is used while it is there.
    void addSecondCard (int host, const std::string& itsAddress);
    void removeFirstCard (int host);

    // To another address in the same network.
    void moveTo (int host, const std::string& newAddress);

    // A wireless network that keeps such datagrams from this client of it, or passes them on again. It
    // answers itself when somebody asks for the client's card.
    void keepBroadcastsFrom (int host);
    void passBroadcastsTo (int host);

    void setHostName (int host, const std::string& name);

    // A further address of the card, for example "10.66.0.77/24".
    void addAddress (int host, const std::string& addressWithPrefix);
    void removeAddress (int host, const std::string& addressWithPrefix);

private:
    struct Host
    {
        int network = -1, name = -1;
    };

    static Host open();
    static void enter (const Host&);
    static Host make (const std::string& name);
    static void runInside (const Host&, const std::string& commands);
    void plug (int host, const std::string& port, const std::string& card);
    void setIsolated (const char* onOrOff);
    static std::unique_ptr<HostProcess> startInside (const Host&, const std::function<int()>& body);

    Host bridge;
    std::vector<Host> hosts;
};

} // namespace support
