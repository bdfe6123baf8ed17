#pragma once

#include "midi/ports/MidiOutputBase.h"
#include "midi/serial/SerialMIDIConnection.h"
#include "midi/serial/SerialMIDIPortDescriptor.h"
#include "midi/serial/SerialPort.h"

namespace Tr
{

// Sends MIDI as bytes to a serial port.
class SerialMIDIOutput : public MidiOutputBase, public SerialMIDIConnection, private SerialPort::Listener
{
public:
    explicit SerialMIDIOutput (const SerialMIDIPortDescriptor& descriptor);
    ~SerialMIDIOutput() override;

    bool send (const MIDIMessage& message) override;
    bool hasLine() const override;

private:
    bool openImpl (Tarv::BStringList* messages) override;
    void closeImpl (int64_t oldHandle) override;
    void outputReturned (SerialPort& port) override;
};

} // namespace Tr
