#pragma once

#include "foundation/BString.h"
#include "midi/devices/Device.h"

#include <atomic>
#include <cstdint>

namespace Tarv
{
class BStringList;
}

namespace Tr
{

class SerialPort;

// Connects a MIDI port to its serial port, of which it requests one direction. If the serial port is given by
// an alias, the connection keeps to the port that the alias stood for when it opened.
class SerialMIDIConnection : public Device::Requester
{
public:
    // `serialDevice` may be an alias. `directionOfPort` is deviceInput or deviceOutput.
    SerialMIDIConnection (Device& serialDevice, uint32_t directionOfPort);

    // Null while the connection is closed.
    SerialPort* getSerialPort() const { return serialPort.load(); }

    // Whether the serial port no longer serves this connection, and doesn't wait to do so again.
    bool isLost() const;

    // The state of the serial port. While the connection is closed, the state of the one that it would open.
    DeviceState getLineState() const;

    // Whether the alias stands for another port than when it opened, or for none.
    bool hasMoved() const;

    bool hasDevice() const { return device.resolve() != nullptr; }

    // Whether this thread is opening or closing a connection. If it is, notifications on this thread are
    // about changes that it makes itself.
    static bool isThreadBusy();

protected:
    bool connect (Tarv::BStringList* messages);
    void disconnect();

private:
    class Work;

    Device& device;
    const uint32_t direction;
    std::atomic<SerialPort*> serialPort{ nullptr };
};

} // namespace Tr
