#pragma once

#include "support/HostProcess.h"

#include <csignal>
#include <string>
#include <utility>
#include <vector>

namespace support
{

// One of JACK's stock tools, or any other program, whose output is read as one text. It ends with this
// object, as by Control-C.
class JackTool
{
public:
    explicit JackTool (const std::vector<std::string>& command) : process (command) {}

    ~JackTool() { stop(); }

    // Reads on up to a line with this text. False when none has come in 20 s.
    bool waitFor (const std::string& text) { return process.waitForLine (text); }

    // Holds the program until it is to go on, or to end.
    void freeze() { process.send (SIGSTOP); }

    void goOn() { process.send (SIGCONT); }

    void stop()
    {
        process.send (SIGINT);
        process.send (SIGCONT);
        finish();
    }

    // Sends the signal and waits for the end. The exit code, or minus the number of the signal that ended it.
    int end (int signal)
    {
        process.send (signal);
        rest += process.readToEnd();
        return process.wait (std::chrono::hours (1)).value_or (-1); // The time of the test is over before.
    }

    // Everything that it prints behind the last line that was waited for, until it ends by itself.
    std::string finish()
    {
        end (0);
        return std::exchange (rest, {});
    }

private:
    HostProcess process;
    std::string rest;
};

} // namespace support
