#pragma once

#include "support/HostProcess.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace support
{

// Returns the path of a script in this folder. Such scripts play programs of other makers.
std::string scriptPath (const std::string& name);

// Emulates several computers on one switch, numbered from 0. Each has a name ("host0"), a network card "eth0"
// with an IPv4 and an IPv6 address, working multicast and broadcast, and the loopback interface. No packet
// leaves this network. The computers are network namespaces without a name, so they vanish with the process,
// however it ends.
//
// Start processes before the test has threads of its own, because a forked function has only the thread that
// started it. The thread sanitizer would also refuse new threads in the forked process.
class NetworkHosts
{
public:
    // Returns an empty text if computers can be emulated here, otherwise what is missing. `./test` and CTest
    // give every test the necessary rights.
    static std::string whyMissing();

    explicit NetworkHosts (int count);
    ~NetworkHosts();

    NetworkHosts (const NetworkHosts&) = delete;
    NetworkHosts& operator= (const NetworkHosts&) = delete;

    static std::string address (int host);  // "10.66.0.1" for host 0
    static std::string address6 (int host); // "fd66::1" for host 0

    static std::string broadcastAddress() { return "10.66.0.255"; }

    // Starts a program with its arguments on this computer. A name without "/" is searched in PATH.
    std::unique_ptr<HostProcess> start (int host, const std::vector<std::string>& command);

    // Runs a function in a forked process on this computer. Its result is the exit code. A failed expectation
    // of GoogleTest makes it 1.
    std::unique_ptr<HostProcess> start (int host, const std::function<int()>& function);

    // Starts a multicast DNS program of another maker on this computer. zeroconf_peer.py describes its
    // commands. With `saidAddress` it claims that its services are at that address.
    std::unique_ptr<HostProcess> startZeroconf (int host, const std::string& saidAddress = {});

    // Puts the calling thread on a computer while this object lives. Sockets that it opens and threads that
    // it starts meanwhile stay there.
    class Visit
    {
    public:
        Visit (const NetworkHosts& hosts, int host);
        ~Visit();

        Visit (const Visit&) = delete;
        Visit& operator= (const Visit&) = delete;

    private:
        const int network, name; // where the thread came from
    };

    // The card stays up and keeps its addresses, but has no link.
    void pullCable (int host);
    void plugCable (int host);

    // No computer reaches another one, but all cards keep their link. This is like a wireless network with
    // interference.
    void pauseNetwork();
    void resumeNetwork();

    // Adds the card "eth1", with an address of its own in the same network. The computer uses "eth0" as long
    // as that exists.
    void addSecondCard (int host, const std::string& itsAddress);
    void removeFirstCard (int host);

    // Gives the computer another address in the same network.
    void moveTo (int host, const std::string& newAddress);

    // Simulates a wireless network that doesn't forward broadcasts and multicasts to this computer, until
    // `passBroadcastsTo` is called. The other computers still know its hardware address, because such a
    // network answers ARP requests itself.
    void keepBroadcastsFrom (int host);
    void passBroadcastsTo (int host);

    void setHostName (int host, const std::string& name);

    // Adds a further address to the card, for example "10.66.0.77/24".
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
