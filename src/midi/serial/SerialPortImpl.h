#pragma once

#include "foundation/BThread.h"
#include "midi/serial/SerialPort.h"
#include "platform/serial.h"

#include <atomic>

namespace Tr
{

// One opening of a serial port: the line and the thread that reads it. What is received may close the port,
// which may then be opened again at once; this object goes on until that call has returned.
class SerialPort::Impl : public Tarv::BThread
{
public:
    Impl (SerialPort& openedPort, const Tarv::BString& nameOfPort, const SerialConfig& settings);

    // Begins to read. Reports why it fails.
    bool open();

    // Returns how many bytes went out. One thread at a time.
    int write (const uint8_t* bytes, int count);

    // Ends a write() that is under way. Nothing is received after it. Then delete the object with
    // BThread::stopAndDelete.
    void close();

    // Nothing can be read any more.
    bool hasFailed() const { return failed.load(); }

    // Whether this thread reads this port, or did so before the port was closed.
    static bool isReaderOf (const SerialPort* port) { return portOfThread == port; }

private:
    void run() override;
    void resetDevice();

    SerialPort& port;
    const Tarv::BString portName;
    const SerialConfig config;
    platform::SerialLine line;
    std::atomic<bool> failed{ false };

    inline static thread_local const SerialPort* portOfThread = nullptr;
};

} // namespace Tr
