#pragma once

#include <string>

// A serial port with a cable to the test: what the program writes to the port is read here, and the reverse.
// After the first object is created, the program sees no other serial ports than these. If a test needs
// notices about ports, it must create the first object before the first HotplugWatcher.
class PseudoTerminal
{
public:
    // Plugs the port in. Port 0 is named "COM33", port 1 "COM34" and so on, up to port 31.
    explicit PseudoTerminal (int number = 0);
    ~PseudoTerminal();

    PseudoTerminal (const PseudoTerminal&) = delete;
    PseudoTerminal& operator= (const PseudoTerminal&) = delete;

    std::string name() const;

    const std::string& file() const { return link; } // "/.../ttyUSB0"

    // Removes the port. A program that has it open loses it.
    void unplug();
    void plugIn();

    // Sends bytes to the program.
    void write (const std::string& bytes);

    // Returns the next `count` bytes from the program, or fewer if no more come for `milliseconds`.
    std::string read (size_t count, int milliseconds = 10000);

private:
    int number;
    std::string link;
    int master = -1;
    int slave = -1; // kept open, so that the cable holds what is sent while the program has the port closed
};
