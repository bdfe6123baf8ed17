#pragma once

#include "platform/lock.h"

#include <string>
#include <vector>

// The computer's serial ports. They are named COM1, COM2 and so on.
namespace platform
{

struct SerialPortEntry
{
    std::string name;
    std::string description;
};

// Replaces `ports` by those present now. False when they can't be listed.
bool listSerialPorts (std::vector<SerialPortEntry>& ports);

// The port of a file like "/dev/ttyUSB0", "ttyUSB0" or a link to one, which may be unplugged, and the file of
// a port that is there. Empty when there is none.
std::string serialPortName (const std::string& file);
std::string serialPortFile (const std::string& portName);

// What to type when this user may not use the port; empty when he may.
std::string missingSerialRight (const std::string& portName);

// For tests: where the ports stand instead of /dev. Called before `hearSystem`, which watches the folder.
void setSerialFolder (const std::string& path);

// One serial port in sole use. Any thread may call any operation at any time.
class SerialLine
{
public:
    enum class OpenResult
    {
        ok,
        notFound,
        timedOut,
        accessDenied, // also when somebody else has it open
        other         // see lastError()
    };

    enum class ConfigureResult
    {
        ok,
        cannotReadSettings,
        cannotChangeSettings
    };

    SerialLine() = default;
    ~SerialLine();

    SerialLine (const SerialLine&) = delete;
    SerialLine& operator= (const SerialLine&) = delete;

    // Closes the port that was open before.
    OpenResult open (const std::string& portName);

    // The system's code for the last open that failed.
    int lastError() const;

    bool isOpen() const;

    // Any baud rate from 1 up, 5 to 8 data bits. Parity: 0 none, 1 odd, 2 even, 3 mark, 4 space.
    // Stop bits: 0 one, 1 one and a half, 2 two. Bytes pass as they are, without flow control.
    ConfigureResult configure (int baudRate, int dataBits, int parity, int stopBits);

    // False only when the port has this line and refuses.
    bool setDtr (bool on);

    // What has come, as soon as there is something. 0 after 1000 ms without data; -1 on an error, when
    // the port was unplugged, and at once when it is closed.
    int read (void* buffer, int size);

    // How many bytes the port takes at once, 0 when it is full, or -1.
    int write (const void* bytes, int count);

    // How many bytes the system has taken, and not sent yet.
    int waiting();

    // For WritableWait; -1 while it is closed. Whoever waits lets go of it before close().
    int descriptor() const;

    // Ends what other threads wait for in here, and waits until they have left. What was written still goes
    // out, if the device takes it within two seconds and doesn't pause for one.
    void close();

private:
    class Use;

    static void finishWriting (int port);

    mutable Mutex lock;
    Condition usersLeft;
    int port GUARDED_BY (lock) = -1;   // File descriptors, -1 while closed.
    int wakeUp GUARDED_BY (lock) = -1; // Readable once the port is to close.
    int users GUARDED_BY (lock) = 0;   // Threads inside a call: the descriptors stay open for them.
    bool closing GUARDED_BY (lock) = false;
    int error GUARDED_BY (lock) = 0;
};

} // namespace platform
