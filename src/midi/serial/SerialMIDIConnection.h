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

// What a MIDI port has to do with its serial port: it asks for one direction of it, and keeps to the port
// that an alias stood for when it opened.
class SerialMIDIConnection : public Device::Requester
{
public:
    // The device may be an alias. The direction is deviceInput or deviceOutput.
    SerialMIDIConnection (Device& serialDevice, uint32_t directionOfPort);

    // Null while it is closed.
    SerialPort* getSerialPort() const { return serialPort.load(); }

    // Whether the serial port no longer serves it, and doesn't wait to do so again.
    bool isLost() const;

    // Of that port; while it is closed, of the one that it would ask.
    DeviceState getLineState() const;

    // Whether the alias stands for another port than when it opened, or for none.
    bool hasMoved() const;

    bool hasDevice() const { return device.resolve() != nullptr; }

    // While a thread opens or closes a connection, it hears of changes that it makes itself.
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
