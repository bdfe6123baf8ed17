#include "support/NetworkHosts.h"

#include <cerrno>
#include <chrono>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <iostream>
#include <net/if.h>
#include <sched.h>
#include <stdexcept>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

namespace support
{

std::string scriptPath (const std::string& name)
{
    return SUPPORT_FOLDER + name;
}

namespace
{

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

void check (bool isGood, const std::string& what)
{
    if (! isGood)
        throw std::runtime_error (what + ": " + std::strerror (errno));
}

void writeFile (const std::string& path, const std::string& text)
{
    const auto file = ::open (path.c_str(), O_WRONLY | O_CLOEXEC);
    if (file >= 0 && ::write (file, text.data(), text.size()) < 0)
        std::cerr << path << ": " << std::strerror (errno) << "\n";
    ::close (file);
}

bool hasLink()
{
    const auto socket = ::socket (AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    ifreq request{};
    std::strcpy (request.ifr_name, "eth0");
    const auto isKnown = ::ioctl (socket, SIOCGIFFLAGS, &request) == 0;
    ::close (socket);
    return isKnown && (request.ifr_flags & IFF_RUNNING) != 0;
}

int execute (const std::vector<std::string>& command)
{
    std::vector<char*> words;
    for (const auto& word : command)
        words.push_back (const_cast<char*> (word.c_str()));
    words.push_back (nullptr);
    ::setenv ("PYTHONUNBUFFERED", "1", 1);
    ::execvp (words[0], words.data());
    std::cerr << command[0] << ": " << std::strerror (errno) << std::endl;
    return 127;
}

} // namespace

std::string NetworkHosts::whyMissing()
{
    return ::geteuid() == 0 ? "" : "Network namespaces need the rights of root.";
}

NetworkHosts::Host NetworkHosts::open()
{
    return { ::open ("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC),
             ::open ("/proc/thread-self/ns/uts", O_RDONLY | O_CLOEXEC) };
}

void NetworkHosts::enter (const Host& host)
{
    check (::setns (host.network, CLONE_NEWNET) == 0 && ::setns (host.name, CLONE_NEWUTS) == 0,
           "Cannot enter a network namespace");
}

// The new namespaces live for as long as something holds them: a descriptor of this process, or a process
// inside them, which ends with this one.
NetworkHosts::Host NetworkHosts::make (const std::string& name)
{
    check (::unshare (CLONE_NEWNET | CLONE_NEWUTS) == 0, "Cannot make a network namespace");
    check (::sethostname (name.data(), name.size()) == 0, "Cannot name a host");

    // Otherwise an IPv6 address can be used only after a second or two.
    for (const std::string which : { "all", "default" })
        writeFile ("/proc/sys/net/ipv6/conf/" + which + "/accept_dad", "0");
    return open();
}

NetworkHosts::NetworkHosts (int count)
{
    if (const auto reason = whyMissing(); ! reason.empty())
        throw std::runtime_error (reason);
    const auto home = open();
    bridge = make ("bridge");
    for (int i = 0; i < count; ++i)
        hosts.push_back (make ("host" + std::to_string (i)));
    enter (home);
    ::close (home.network);
    ::close (home.name);

    runInside (bridge, "link add bridge type bridge mcast_snooping 0\nlink set bridge up\n");
    for (int i = 0; i < count; ++i)
    {
        plug (i, "port" + std::to_string (i), "eth0");
        runInside (hosts[size_t (i)],
                   "link set lo up\naddress add " + address (i) + "/24 broadcast + dev eth0\n"
                       + "address add " + address6 (i)
                       + "/64 dev eth0 nodad\nlink set eth0 up\nroute add default dev eth0\n");
        const Visit inside (*this, i);
        for (const auto end = Clock::now() + std::chrono::seconds (10); ! hasLink() && Clock::now() < end;)
            std::this_thread::sleep_for (milliseconds (2));
    }
}

void NetworkHosts::plug (int host, const std::string& port, const std::string& card)
{
    runInside (bridge, "link add " + port + " type veth peer name " + card + " netns /proc/"
                           + std::to_string (::getpid()) + "/fd/"
                           + std::to_string (hosts.at (size_t (host)).network) + "\nlink set " + port
                           + " master bridge up\n");
}

NetworkHosts::~NetworkHosts()
{
    hosts.push_back (bridge);
    for (const auto& host : hosts)
    {
        ::close (host.network);
        ::close (host.name);
    }
}

std::string NetworkHosts::address (int host)
{
    return "10.66.0." + std::to_string (host + 1);
}

std::string NetworkHosts::address6 (int host)
{
    return "fd66::" + std::to_string (host + 1);
}

// Executes commands of iproute2, one on each line.
void NetworkHosts::runInside (const Host& host, const std::string& commands)
{
    const auto process = startInside (host, [] { return execute ({ "ip", "-batch", "-" }); });
    process->writeLine (commands);
    check (process->finish() == 0, "The program ip has failed with\n" + commands);
}

std::unique_ptr<HostProcess> NetworkHosts::startInside (const Host& host, const std::function<int()>& body)
{
    std::cout.flush();
    std::fflush (nullptr);
    const auto run = [&]
    {
        try
        {
            enter (host);
            return body();
        }
        catch (const std::exception& error)
        {
            std::cerr << error.what() << std::endl;
            return 1;
        }
    };
    return std::unique_ptr<HostProcess> (new HostProcess (run, false));
}

std::unique_ptr<HostProcess> NetworkHosts::start (int host, const std::vector<std::string>& command)
{
    return startInside (hosts.at (size_t (host)), [&] { return execute (command); });
}

std::unique_ptr<HostProcess> NetworkHosts::start (int host, const std::function<int()>& function)
{
    return startInside (hosts.at (size_t (host)),
                        [&]
                        {
                            const auto result = function();
                            return testing::Test::HasFailure() ? 1 : result;
                        });
}

std::unique_ptr<HostProcess> NetworkHosts::startZeroconf (int host, const std::string& saidAddress)
{
    // Debian's own Python has the module. Another Python in PATH may not have it.
    return start (host, { "/usr/bin/python3", scriptPath ("zeroconf_peer.py"), address (host),
                          saidAddress.empty() ? address (host) : saidAddress });
}

NetworkHosts::Visit::Visit (const NetworkHosts& hosts, int host) :
    network (::open ("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC)),
    name (::open ("/proc/thread-self/ns/uts", O_RDONLY | O_CLOEXEC))
{
    enter (hosts.hosts.at (size_t (host)));
}

NetworkHosts::Visit::~Visit()
{
    enter ({ network, name });
    ::close (network);
    ::close (name);
}

void NetworkHosts::pullCable (int host)
{
    runInside (bridge, "link set port" + std::to_string (host) + " down");
}

void NetworkHosts::plugCable (int host)
{
    runInside (bridge, "link set port" + std::to_string (host) + " up");
}

void NetworkHosts::setIsolated (const char* onOrOff)
{
    std::string commands;
    for (size_t host = 0; host < hosts.size(); ++host)
        commands += "link set port" + std::to_string (host) + " type bridge_slave isolated " + onOrOff + "\n";
    runInside (bridge, commands);
}

void NetworkHosts::pauseNetwork()
{
    setIsolated ("on");
}

void NetworkHosts::resumeNetwork()
{
    setIsolated ("off");
}

// Sets the routes as desktops do: the second card has a higher cost.
void NetworkHosts::addSecondCard (int host, const std::string& itsAddress)
{
    plug (host, "second" + std::to_string (host), "eth1");
    runInside (hosts.at (size_t (host)), "address add " + itsAddress
                                             + "/24 broadcast + dev eth1 noprefixroute\nlink set eth1 up\n"
                                             + "route add 10.66.0.0/24 dev eth1 src " + itsAddress
                                             + " metric 600\nroute add default dev eth1 metric 600\n");
}

void NetworkHosts::removeFirstCard (int host)
{
    runInside (hosts.at (size_t (host)), "link del eth0");
}

void NetworkHosts::moveTo (int host, const std::string& newAddress)
{
    runInside (hosts.at (size_t (host)), "address flush dev eth0\naddress add " + newAddress
                                             + "/24 broadcast + dev eth0\nroute replace default dev eth0\n");
}

void NetworkHosts::keepBroadcastsFrom (int host)
{
    const auto card = "02:66:00:00:00:" + std::to_string (host + 10);
    runInside (hosts.at (size_t (host)), "link set eth0 address " + card);
    for (int other = 0; other < static_cast<int> (hosts.size()); ++other)
        if (other != host)
            runInside (hosts[size_t (other)],
                       "neigh replace " + address (host) + " lladdr " + card + " dev eth0 nud permanent");
    runInside (bridge, "link set port" + std::to_string (host)
                           + " type bridge_slave bcast_flood off mcast_flood off");
}

void NetworkHosts::passBroadcastsTo (int host)
{
    runInside (bridge,
               "link set port" + std::to_string (host) + " type bridge_slave bcast_flood on mcast_flood on");
}

void NetworkHosts::setHostName (int host, const std::string& name)
{
    const Visit inside (*this, host);
    check (::sethostname (name.data(), name.size()) == 0, "Cannot name a host");
}

void NetworkHosts::addAddress (int host, const std::string& addressWithPrefix)
{
    runInside (hosts.at (size_t (host)), "address add " + addressWithPrefix + " dev eth0");
}

void NetworkHosts::removeAddress (int host, const std::string& addressWithPrefix)
{
    runInside (hosts.at (size_t (host)), "address del " + addressWithPrefix + " dev eth0");
}

} // namespace support
