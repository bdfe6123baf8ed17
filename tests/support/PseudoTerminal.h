#pragma once

#include <string>

// A serial port of the test's own with a cable to the test: what the program writes to the port is read
// here, and the reverse. From the first one on, the program sees no other serial ports than these. For
// notices about them, make the first one before the first HotplugWatcher.
class PseudoTerminal
{
public:
    // Plugged in. Port 0 is named "COM33", port 1 "COM34" and so on, up to 31.
    explicit PseudoTerminal (int number = 0);
    ~PseudoTerminal();

    PseudoTerminal (const PseudoTerminal&) = delete;
    PseudoTerminal& operator= (const PseudoTerminal&) = delete;

    std::string name() const;

    const std::string& file() const { return link; } // "/.../ttyUSB0"

    // Pulls the plug: the port disappears, and whoever has it open loses it.
    void unplug();
    void plugIn();

    // Sends bytes to the program.
    void write (const std::string& bytes);

    // The next `count` bytes from the program. Fewer when no more came for `milliseconds`.
    std::string read (size_t count, int milliseconds = 10000);

private:
    int number;
    std::string link;
    int master = -1;
    int slave = -1; // Kept open: the cable holds what was sent while the program has the port closed.
};
