#pragma once

#include "platform/lock.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <string>
#include <thread>
#include <vector>

// USB devices for the emulated computer, for tests whose first line is "// ctest: computer". Each device is
// plugged in as long as its object lives. USB sockets are numbered from 0 to 5.
namespace support
{

// The plug of a device, and what it reports about the device.
class UsbPlug
{
public:
    UsbPlug (int socket, const std::string& name, uint16_t vendor, uint16_t product);
    ~UsbPlug();

    UsbPlug (const UsbPlug&) = delete;
    UsbPlug& operator= (const UsbPlug&) = delete;

    // Sets what the device does: a function of the kernel's gadget driver, such as "midi.piano". Returns the
    // folder with the function's settings.
    std::string setFunction (const std::string& name);

    void plugIn(); // returns when every program can find the device
    void unplug();

private:
    bool isInSequencer() const;
    bool isSerialPort() const;

    const int socket;
    const std::string folder;
    std::string function;
};

// A keyboard, or any other instrument that takes all MIDI at once.
class UsbKeyboard
{
public:
    using Bytes = std::vector<uint8_t>;

    UsbKeyboard (const std::string& name, int socket);
    ~UsbKeyboard();

    UsbKeyboard (const UsbKeyboard&) = delete;
    UsbKeyboard& operator= (const UsbKeyboard&) = delete;

    // Bytes that no program reads wait in the keyboard and arrive later.
    void play (const Bytes&) const;

    // Returns the next `count` bytes that were sent to the keyboard, or fewer if no more come in this time.
    Bytes receive (size_t count, std::chrono::milliseconds longest = std::chrono::seconds (20)) const;

private:
    UsbPlug plug;
    int file = -1;
};

// A cable "UM-1" to an instrument with MIDI sockets. It carries only `bytesPerSecond`.
class SlowCable
{
public:
    using Bytes = std::vector<uint8_t>;

    explicit SlowCable (int socket, int bytesPerSecond = 3125);
    ~SlowCable();

    SlowCable (const SlowCable&) = delete;
    SlowCable& operator= (const SlowCable&) = delete;

    // Returns the next `count` bytes that came through the cable, or fewer if no more come in this time.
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

// An instrument on a serial line, like those that people build from a microcontroller board. It can be
// unplugged and plugged in again.
class UsbSerialInstrument
{
public:
    explicit UsbSerialInstrument (int socket);
    ~UsbSerialInstrument();

    UsbSerialInstrument (const UsbSerialInstrument&) = delete;
    UsbSerialInstrument& operator= (const UsbSerialInstrument&) = delete;

    void plugIn(); // the port is "COM65" if there is no other one
    void unplug();

    // Returns the next `count` bytes, or fewer if no more come in this time.
    std::string receive (size_t count, std::chrono::milliseconds longest = std::chrono::seconds (20)) const;

private:
    UsbPlug plug;
    std::string line; // the device file of the instrument's side
    int file = -1;
};

} // namespace support
