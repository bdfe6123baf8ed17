#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

namespace support
{

// Runs a program, or a function of the test, in a process of its own. The test reads its output and writes to
// its standard input. The process is killed when this object is destroyed, or when the thread that started it
// ends.
class HostProcess
{
public:
    // Starts a program on the test's own computer. Its standard error is read too. NetworkHosts starts
    // processes on other computers.
    explicit HostProcess (const std::vector<std::string>& command);
    ~HostProcess();

    HostProcess (const HostProcess&) = delete;
    HostProcess& operator= (const HostProcess&) = delete;

    // Returns the next line of its standard output, without the line end. The result is empty at the end of
    // the output and after the timeout.
    std::optional<std::string> readLine (std::chrono::milliseconds longest = std::chrono::seconds (20));

    // Skips lines up to one that contains the text. Returns false if none comes in time.
    bool waitForLine (const std::string& text, std::chrono::milliseconds longest = std::chrono::seconds (20));

    // Returns the rest of its output. Waits until the process ends.
    std::string readToEnd();

    // Writes the line and a line end to its standard input.
    void writeLine (const std::string& line);

    void send (int signal);

    double processorTime() const; // in seconds, of all its threads
    double ownTime() const;       // in seconds, without the system's part, which depends on what else runs
    double memory() const;        // in megabytes

    // Waits until the process ends. Returns its exit code, or minus the signal that ended it. The result is
    // empty after the timeout.
    std::optional<int> wait (std::chrono::milliseconds longest = std::chrono::seconds (20));

    // Closes its standard input, then does the same as `wait`.
    std::optional<int> finish();

    // Returns all lines read so far, for the message of a failed test.
    const std::string& output() const { return everything; }

private:
    friend class NetworkHosts;

    // Runs `body` in the new process. Its result is the exit code.
    HostProcess (const std::function<int()>& body, bool readsErrors);

    bool read();

    pid_t pid;
    int input, outputEnd;
    std::optional<int> result;
    std::string pending, everything;
};

} // namespace support
