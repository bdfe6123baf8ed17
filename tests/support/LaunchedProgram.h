#pragma once

#include "support/HostProcess.h"

#include <csignal>
#include <string>
#include <utility>
#include <vector>

namespace support
{

// Runs one of JACK's tools or any other program, and reads its output as one text. The program ends with this
// object, as by Control-C.
class LaunchedProgram
{
public:
    explicit LaunchedProgram (const std::vector<std::string>& command) : process (command) {}

    ~LaunchedProgram() { stop(); }

    // Reads up to a line that contains the text. Returns false if none comes within 20 s.
    bool waitFor (const std::string& text) { return process.waitForLine (text); }

    // Suspends the program until goOn() or stop().
    void freeze() { send (SIGSTOP); }

    void goOn() { send (SIGCONT); }

    void stop()
    {
        send (SIGINT);
        // At the wrong moment, SIGCONT would block the search for leaks at the program's end for good.
        if (isFrozen)
            goOn();
        finish();
    }

    void send (int signal)
    {
        process.send (signal);
        isFrozen = signal == SIGSTOP || (isFrozen && signal != SIGCONT);
    }

    // Sends the signal and waits for the end. Returns the exit code, or minus the signal that ended the
    // program.
    int end (int signal)
    {
        process.send (signal);
        rest += process.readToEnd();
        return process.wait (std::chrono::hours (1)).value_or (-1); // the test's own timeout is shorter
    }

    // Waits until the program ends by itself. Returns its output after the last line that was waited for.
    std::string finish()
    {
        end (0);
        return std::exchange (rest, {});
    }

private:
    HostProcess process;
    bool isFrozen = false;
    std::string rest;
};

} // namespace support
