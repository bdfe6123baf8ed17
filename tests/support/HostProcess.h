#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <sys/types.h>
#include <vector>

namespace support
{

// A program, or a function of the test in a process of its own. The test reads what it prints and writes
// to its standard input. It is killed with this object, and when the thread that started it ends.
class HostProcess
{
public:
    // Beside the test. What it says of errors is read too. NetworkHosts starts them elsewhere.
    explicit HostProcess (const std::vector<std::string>& command);
    ~HostProcess();

    HostProcess (const HostProcess&) = delete;
    HostProcess& operator= (const HostProcess&) = delete;

    // The next line of its standard output, without the line end. None at its end and after the time.
    std::optional<std::string> readLine (std::chrono::milliseconds longest = std::chrono::seconds (20));

    // Skips lines up to one that contains the text.
    bool waitForLine (const std::string& text, std::chrono::milliseconds longest = std::chrono::seconds (20));

    // All that it prints from here on until it ends.
    std::string readToEnd();

    // Writes the line and a line end to its standard input.
    void writeLine (const std::string& line);

    void send (int signal);

    double processorTime() const; // of all its threads, in seconds
    double ownTime() const;       // the same without the system's part, which grows with what else runs
    double memory() const;        // that it has in use, in megabytes

    // Waits for its end: the exit code, or minus the signal that ended it. None after the time.
    std::optional<int> wait (std::chrono::milliseconds longest = std::chrono::seconds (20));

    // Ends its standard input, then waits as above.
    std::optional<int> finish();

    // All lines read so far, for the message of a failed test.
    const std::string& output() const { return everything; }

private:
    friend class NetworkHosts;

    // The body runs in the new process. Its result is the exit code.
    HostProcess (const std::function<int()>& body, bool readsErrors);

    bool read();

    pid_t pid;
    int input, outputEnd;
    std::optional<int> result;
    std::string pending, everything;
};

} // namespace support
