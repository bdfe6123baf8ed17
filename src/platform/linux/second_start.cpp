#include "platform/second_start.h"

#include "platform/system.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>
#include <utility>

// A start connects to the socket of the running program and sends its words: their total size, then each with
// a NUL behind it. The program answers with one byte when it has them.
namespace platform
{

namespace
{

using std::chrono::steady_clock;

constexpr uint32_t longestCommandLine = 16 * 1024 * 1024; // more than the system allows

class File
{
public:
    explicit File (int descriptor) : number (descriptor) {}

    ~File()
    {
        if (number >= 0)
            ::close (number);
    }

    File (const File&) = delete;
    File& operator= (const File&) = delete;

    const int number;
};

int openSocket()
{
    const int socket = ::socket (AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const timeval longest{ 10, 0 };
    setsockopt (socket, SOL_SOCKET, SO_SNDTIMEO, &longest, sizeof (longest)); // also of connecting
    return socket;
}

// A name of no file, which goes with the process. Another home has other settings, and so a program of its
// own. Returns the size of the address.
socklen_t makeAddress (sockaddr_un& address)
{
    uint64_t hash = 14695981039346656037u; // FNV-1a: the path itself may be too long
    for (const char c : folder (Folder::home))
        hash = (hash ^ static_cast<uint8_t> (c)) * 1099511628211u;
    const auto name = "TarvNetwork-" + std::to_string (getuid()) + "-" + std::to_string (hash);

    address = {};
    address.sun_family = AF_UNIX;
    std::memcpy (address.sun_path + 1, name.data(), name.size());
    return static_cast<socklen_t> (offsetof (sockaddr_un, sun_path) + 1 + name.size());
}

// Anybody can take the name, or connect to it.
bool isOfThisUser (int socket)
{
    ucred peer{};
    socklen_t size = sizeof (peer);
    return getsockopt (socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == geteuid();
}

// Waits until there is something to read. False when the time ran out, or when `stop` became readable.
bool waitForData (int socket, int stop, steady_clock::time_point end = steady_clock::time_point::max())
{
    using std::chrono::milliseconds;
    for (;;)
    {
        const auto left = std::chrono::ceil<milliseconds> (end - steady_clock::now());
        pollfd files[] = { { socket, POLLIN, 0 }, { stop, POLLIN, 0 } };
        ::poll (files, 2, static_cast<int> (std::clamp<int64_t> (left.count(), 0, 3600000)));
        if (files[1].revents != 0)
            return false;
        if (files[0].revents != 0)
            return true;
        if (left <= milliseconds::zero())
            return false;
    }
}

bool readAll (int socket, int stop, void* target, size_t size, steady_clock::time_point end)
{
    for (auto* at = static_cast<char*> (target); size > 0;)
    {
        if (! waitForData (socket, stop, end))
            return false;
        const auto count = ::recv (socket, at, size, MSG_DONTWAIT);
        if (count == 0 || (count < 0 && errno != EINTR && errno != EAGAIN))
            return false;
        at += std::max<ssize_t> (count, 0);
        size -= static_cast<size_t> (std::max<ssize_t> (count, 0));
    }
    return true;
}

bool sendAll (int socket, const void* data, size_t size)
{
    for (const auto* at = static_cast<const char*> (data); size > 0;)
    {
        const auto count = ::send (socket, at, size, MSG_NOSIGNAL);
        if (count < 0 && errno != EINTR)
            return false;
        at += std::max<ssize_t> (count, 0);
        size -= static_cast<size_t> (std::max<ssize_t> (count, 0));
    }
    return true;
}

using Function = std::function<bool (const std::vector<std::string>&)>;

class Watch
{
public:
    Watch (int socket, Function function) :
        listening (socket),
        receive (std::move (function)),
        thread ([this] { run(); })
    {
    }

    ~Watch()
    {
        eventfd_write (stop.number, 1);
        thread.join();
    }

private:
    void run()
    {
        setThreadName ("Second start");
        blockSignals();
        for (bool goesOn = true; goesOn && waitForData (listening, stop.number);)
        {
            const File start (::accept4 (listening, nullptr, nullptr, SOCK_CLOEXEC));
            if (start.number >= 0 && isOfThisUser (start.number))
                goesOn = serve (start.number);
        }
    }

    bool serve (int start)
    {
        const auto end = steady_clock::now() + std::chrono::seconds (5);
        uint32_t size = 0;
        if (! readAll (start, stop.number, &size, sizeof (size), end) || size > longestCommandLine)
            return true;
        std::string text (size, 0);
        if (! readAll (start, stop.number, text.data(), size, end))
            return true;

        std::vector<std::string> words;
        for (size_t at = 0; at < text.size(); at += words.back().size() + 1)
            words.emplace_back (text.c_str() + at);
        const bool goesOn = receive (words);
        sendAll (start, "", 1);
        return goesOn;
    }

    const int listening;
    const File stop{ eventfd (0, EFD_CLOEXEC) };
    const Function receive;
    std::thread thread;
};

int listeningSocket = -1; // open until the process ends, so that later starts wait for that
std::unique_ptr<Watch> watch;

} // namespace

bool handOverCommandLine (const std::vector<std::string>& words)
{
    sockaddr_un address;
    const auto addressSize = makeAddress (address);
    const File running (openSocket());
    if (::connect (running.number, reinterpret_cast<const sockaddr*> (&address), addressSize) != 0
        || ! isOfThisUser (running.number))
        return false;

    std::string text;
    for (const auto& word : words)
        text += word + '\0';
    const auto size = static_cast<uint32_t> (text.size());
    char answer = 0;
    return sendAll (running.number, &size, sizeof (size))
           && sendAll (running.number, text.data(), text.size())
           && readAll (running.number, -1, &answer, 1, steady_clock::now() + std::chrono::seconds (10));
}

bool watchSecondStarts (Function function)
{
    watch.reset();
    if (function == nullptr)
        return true;

    if (listeningSocket < 0)
    {
        sockaddr_un address;
        const auto addressSize = makeAddress (address);
        const int socket = openSocket();
        if (::bind (socket, reinterpret_cast<const sockaddr*> (&address), addressSize) != 0
            || ::listen (socket, 16) != 0)
        {
            ::close (socket);
            return false;
        }
        listeningSocket = socket;
    }
    watch = std::make_unique<Watch> (listeningSocket, std::move (function));
    return true;
}

} // namespace platform
