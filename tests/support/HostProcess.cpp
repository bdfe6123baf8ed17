#include "support/HostProcess.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <iostream>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <system_error>
#include <unistd.h>
#include <utility>

namespace support
{

namespace
{

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

[[noreturn]] void fail (const char* what)
{
    throw std::system_error (errno, std::generic_category(), what);
}

// Returns false after the timeout.
bool waitFor (int descriptor, Clock::time_point end)
{
    for (;;)
    {
        pollfd wanted{ descriptor, POLLIN, 0 };
        const auto left = std::chrono::ceil<milliseconds> (end - Clock::now()).count();
        const auto count = ::poll (&wanted, 1, static_cast<int> (std::max<int64_t> (left, 0)));
        if (count >= 0 || errno != EINTR)
            return count > 0;
    }
}

std::vector<char*> wordsOf (const std::vector<std::string>& command)
{
    std::vector<char*> words;
    for (const auto& word : command)
        words.push_back (const_cast<char*> (word.c_str()));
    words.push_back (nullptr);
    return words;
}

} // namespace

// The new process must not allocate memory, because another thread of the test may have held the allocator's
// lock when the process was forked.
HostProcess::HostProcess (const std::vector<std::string>& command) :
    HostProcess (
        [words = wordsOf (command)]() -> int
        {
            ::execvp (words[0], words.data());
            ::_exit (127);
        },
        true)
{
}

HostProcess::HostProcess (const std::function<int()>& body, bool readsErrors)
{
    int inputEnds[2], outputEnds[2];
    if (::socketpair (AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, inputEnds) != 0
        || ::pipe2 (outputEnds, O_CLOEXEC) != 0)
        fail ("Cannot connect a process");

    const auto parent = ::getpid();
    pid = ::fork();
    if (pid < 0)
        fail ("Cannot start a process");
    if (pid == 0)
    {
        ::prctl (PR_SET_PDEATHSIG, SIGKILL);
        if (::getppid() != parent)
            ::_exit (1);
        ::dup2 (inputEnds[1], STDIN_FILENO);
        ::dup2 (outputEnds[1], STDOUT_FILENO);
        if (readsErrors)
            ::dup2 (outputEnds[1], STDERR_FILENO);
        const int code = body();
        std::cout.flush();
        std::fflush (nullptr);
        ::_exit (code);
    }
    ::close (inputEnds[1]);
    ::close (outputEnds[1]);
    input = inputEnds[0];
    outputEnd = outputEnds[0];
}

HostProcess::~HostProcess()
{
    ::close (input);
    ::close (outputEnd);
    if (! result)
    {
        ::kill (pid, SIGKILL);
        wait();
    }
}

bool HostProcess::read()
{
    char bytes[4096];
    const auto count = ::read (outputEnd, bytes, sizeof bytes);
    if (count <= 0)
        return false;
    pending.append (bytes, static_cast<size_t> (count));
    return true;
}

std::optional<std::string> HostProcess::readLine (milliseconds longest)
{
    const auto end = Clock::now() + longest;
    for (;;)
    {
        if (const auto lineEnd = pending.find ('\n'); lineEnd != std::string::npos)
        {
            auto line = pending.substr (0, lineEnd);
            pending.erase (0, lineEnd + 1);
            everything += line + "\n";
            return line;
        }
        if (! waitFor (outputEnd, end) || ! read())
            return std::nullopt;
    }
}

bool HostProcess::waitForLine (const std::string& text, milliseconds longest)
{
    const auto end = Clock::now() + longest;
    while (const auto line = readLine (std::chrono::ceil<milliseconds> (end - Clock::now())))
        if (line->find (text) != std::string::npos)
            return true;
    return false;
}

std::string HostProcess::readToEnd()
{
    while (read())
        ;
    everything += pending;
    return std::exchange (pending, {});
}

void HostProcess::writeLine (const std::string& line)
{
    const auto text = line + "\n";
    if (::send (input, text.data(), text.size(), MSG_NOSIGNAL) != static_cast<ssize_t> (text.size()))
        fail ("The process takes no line");
}

void HostProcess::send (int signal)
{
    if (! result)
        ::kill (pid, signal);
}

double HostProcess::processorTime() const
{
    clockid_t clock{};
    timespec used{};
    if (::clock_getcpuclockid (pid, &clock) != 0 || ::clock_gettime (clock, &used) != 0)
        fail ("The process has no clock");
    return static_cast<double> (used.tv_sec) + static_cast<double> (used.tv_nsec) / 1e9;
}

double HostProcess::ownTime() const
{
    std::ifstream file ("/proc/" + std::to_string (pid) + "/stat");
    std::string text;
    std::getline (file, text, ')'); // the name, which may hold spaces
    for (int i = 0; i < 12; ++i)
        file >> text;
    return std::stod (text) / static_cast<double> (::sysconf (_SC_CLK_TCK));
}

double HostProcess::memory() const
{
    double size = 0, resident = 0;
    std::ifstream ("/proc/" + std::to_string (pid) + "/statm") >> size >> resident;
    return resident * static_cast<double> (::sysconf (_SC_PAGESIZE)) / 1e6;
}

std::optional<int> HostProcess::wait (milliseconds longest)
{
    if (result)
        return result;
    const auto process = static_cast<int> (::syscall (SYS_pidfd_open, pid, 0));
    const auto hasEnded = waitFor (process, Clock::now() + longest);
    ::close (process);
    int status = 0;
    if (hasEnded && ::waitpid (pid, &status, 0) == pid)
        result = WIFEXITED (status) ? WEXITSTATUS (status) : -WTERMSIG (status);
    return result;
}

std::optional<int> HostProcess::finish()
{
    ::shutdown (input, SHUT_WR);
    return wait();
}

} // namespace support
