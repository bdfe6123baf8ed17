#pragma once

#include "foundation/BThread.h"
#include "foundation/SendQueue.h"
#include "midi/serial/SerialPort.h"
#include "platform/serial.h"

#include <atomic>

namespace Tr
{

// One opening of a serial port: the line and the thread that reads it. What is received may close the port,
// which may then be opened again at once; this object goes on until that call has returned.
class SerialPort::Impl : public Tarv::BThread, private Tarv::SendQueue::Line
{
public:
    Impl (SerialPort& openedPort, const Tarv::BString& nameOfPort, const SerialConfig& settings);

    // Begins to read. Reports why it fails.
    bool open();

    // False when the line is broken, or so far behind that it can't have this.
    bool send (Tarv::SendQueue::Bytes bytes) { return queue.send (bytes) == 0; }

    // Drops what waits for the line, but for the ends of notes, which get a moment.
    void finishSending();

    // Nothing is received after it. Then delete the object with BThread::stopAndDelete.
    void close();

    // Nothing can be read any more.
    bool hasFailed() const { return broken.load(); }

    // Whether this thread reads this port, or did so before the port was closed.
    static bool isReaderOf (const SerialPort* port) { return portOfThread == port; }

private:
    void run() override;
    void resetDevice();

    int take (Tarv::SendQueue::Bytes bytes, const Tarv::BNetAddress*) override;
    int descriptor() const override;

    bool failed (int) override { return true; } // The reading thread sees it too.

    SerialPort& port;
    const Tarv::BString portName;
    const SerialConfig config;
    platform::SerialLine line;
    Tarv::SendQueue queue;
    std::atomic<bool> broken{ false };

    inline static thread_local const SerialPort* portOfThread = nullptr;
};

} // namespace Tr
