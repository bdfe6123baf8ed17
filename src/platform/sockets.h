#pragma once

// The system's own socket calls, constants and address structures: bind, listen, accept, send, sendto,
// recv, recvfrom, getsockname, getsockopt, setsockopt, getaddrinfo, getnameinfo and gethostname are
// called directly, on the descriptor of a Socket. What follows stands in for calls that would end in
// faults otherwise.
#include <arpa/inet.h>
#include <cerrno>
#include <cstdint>
#include <future>
#include <memory>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>
#include <vector>

namespace platform
{

// Called before any other socket call. From then on a send to a closed connection fails instead of
// ending the program.
bool startSockets();

// A shared handle of one socket. The system gives the number of a closed socket to the next one at once;
// so the descriptor stays open until the last holder lets go, and a thread that still works with an old
// socket never reaches another peer. Two handles are equal only when they are the same socket.
class Socket
{
public:
    Socket() = default; // None.

    // Takes over a descriptor, for example one from accept. A negative one gives none.
    explicit Socket (int descriptor);

    // -1 when there is none. Valid for as long as this handle lives.
    int descriptor() const;

    // False for none, and from closeSocket on.
    bool isOpen() const;

    explicit operator bool() const { return shared != nullptr; }

    bool operator== (const Socket&) const = default;

private:
    friend void closeSocket (const Socket&);
    friend std::shared_future<void> whenReleased (const Socket&);
    friend int connectSocket (const Socket&, const sockaddr*, socklen_t, int);

    struct Shared;
    std::shared_ptr<Shared> shared;
};

// None on failure, with the reason in errno; so for IPv6 when the system has none. An IPv6 socket takes
// no IPv4 traffic until IPV6_V6ONLY is set to 0.
Socket openSocket (int family, int type, int protocol);

// Ends at once every recv, accept, connect or send that waits on the socket in another thread: recv and
// recvfrom give 0 from then on, the others fail. What was sent before still goes out. The port stays
// taken until the last holder has let go. A socket that begins to listen only afterwards accepts all the
// same: after listen, look at isOpen.
void closeSocket (const Socket&);

// Ready once the last holder has let go: then its port is free for the next socket. Not for none.
std::shared_future<void> whenReleased (const Socket&);

// Waits until the connection stands, at most for the given time. 0, or the error number: ETIMEDOUT after
// that time, EBADF when the socket was closed before or meanwhile.
int connectSocket (const Socket&, const sockaddr* address, socklen_t length, int milliseconds);

// recv, recvfrom and accept give up after that time (isReceiveTimeout); 0 waits for ever.
bool setReceiveTimeout (const Socket&, int milliseconds);

// Whether this error number only tells that nothing came in time, or that a send would have to wait.
bool isReceiveTimeout (int error);

// For a connected TCP socket: a peer that vanished ends the connection after the limit at the latest,
// whether something is being sent or not. Asks the peer after `idleSeconds` of silence, then in steps of
// `intervalSeconds`; their sum may not be above the limit.
bool setKeepAlive (const Socket&, int idleSeconds, int intervalSeconds, int probes, int limitMilliseconds);

// For a connected TCP socket: what got lost is sent again within so many milliseconds after it was sent first, and the
// connection ends when that is too late. 0: the system does as it likes, ever more seldom.
bool setLongestRepeat (const Socket&, int milliseconds);

// Whether the socket has no error pending and its connection, if it had one, still stands. Doesn't wait.
bool isSocketSound (const Socket&);

// How many datagrams the socket has lost so far because they came faster than they were read.
uint32_t countLostDatagrams (const Socket&);

struct InterfaceAddress
{
    sockaddr_storage address; // IPv4, or IPv6 with its scope; port 0.
    sockaddr_storage netmask; // Family 0 when the system gives none.
    uint32_t interfaceNumber;
    bool canBroadcast, isLoopback;
};

// Every address of every interface, in the system's order. False when the system could not be asked: the
// list is left as it was.
bool listInterfaces (std::vector<InterfaceAddress>&);

} // namespace platform
