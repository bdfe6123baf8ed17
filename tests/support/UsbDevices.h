#pragma once

#include "platform/lock.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <string>
#include <thread>
#include <vector>

// Devices for the USB sockets of the emulated computer, for tests whose first line is "// ctest:
// computer". Each is plugged in as long as it lives. Sockets are numbered from 0 to 5.
namespace support
{

// The plug and what it says of the device.
class UsbPlug
{
public:
    UsbPlug (int socket, const std::string& name, uint16_t vendor, uint16_t product);
    ~UsbPlug();

    UsbPlug (const UsbPlug&) = delete;
    UsbPlug& operator= (const UsbPlug&) = delete;

    // What the device does: a function of the kernel's gadget driver, like "midi.piano". Returns the folder
    // of its settings.
    std::string setFunction (const std::string& name);

    void plugIn(); // Returns when every program can find the device.
    void unplug();

private:
    bool isInSequencer() const;
    bool isSerialPort() const;

    const int socket;
    const std::string folder;
    std::string function;
};

// A keyboard, or any other instrument that takes all at once.
class UsbKeyboard
{
public:
    using Bytes = std::vector<uint8_t>;

    UsbKeyboard (const std::string& name, int socket);
    ~UsbKeyboard();

    UsbKeyboard (const UsbKeyboard&) = delete;
    UsbKeyboard& operator= (const UsbKeyboard&) = delete;

    // What nobody listens to waits in the keyboard and comes later.
    void play (const Bytes&) const;

    // The next `count` bytes that were sent to it. Fewer when no more came in this time.
    Bytes receive (size_t count, std::chrono::milliseconds longest = std::chrono::seconds (20)) const;

private:
    UsbPlug plug;
    int file = -1;
};

// A cable "UM-1" to an instrument with MIDI sockets, which takes so many bytes in a second.
class SlowCable
{
public:
    using Bytes = std::vector<uint8_t>;

    explicit SlowCable (int socket, int bytesPerSecond = 3125);
    ~SlowCable();

    SlowCable (const SlowCable&) = delete;
    SlowCable& operator= (const SlowCable&) = delete;

    // As that of UsbKeyboard.
    Bytes receive (size_t count, std::chrono::milliseconds longest = std::chrono::seconds (20));

private:
    void carry (int bytesPerSecond);

    UsbPlug plug;
    std::string folder; // of its endpoints
    int control = -1, fromComputer = -1;
    std::atomic<bool> isEnding{ false };
    std::thread carrier;

    Mutex lock;
    Condition arrived, ending;
    Bytes waiting;
};

// An instrument at a serial line, as those that make their own computer of a usual board. Its socket can be
// pulled out and plugged in again.
class UsbSerialInstrument
{
public:
    explicit UsbSerialInstrument (int socket);
    ~UsbSerialInstrument();

    UsbSerialInstrument (const UsbSerialInstrument&) = delete;
    UsbSerialInstrument& operator= (const UsbSerialInstrument&) = delete;

    void plugIn(); // The port is "COM65" when no other one is there.
    void unplug();

    // The next `count` bytes. Fewer when no more came in this time.
    std::string receive (size_t count, std::chrono::milliseconds longest = std::chrono::seconds (20)) const;

private:
    UsbPlug plug;
    std::string line; // the instrument's own side
    int file = -1;
};

} // namespace support
