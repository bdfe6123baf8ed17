#pragma once

#include "midi/ports/MidiInputBase.h"
#include "midi/serial/SerialMIDIConnection.h"
#include "midi/serial/SerialMIDIPortDescriptor.h"
#include "midi/serial/SerialPort.h"

#include <cstdint>

namespace Tr
{

// Receives the bytes of a serial port as MIDI.
class SerialMIDIInput : public MidiInputBase, public SerialMIDIConnection, private SerialPort::Listener
{
public:
    explicit SerialMIDIInput (const SerialMIDIPortDescriptor& descriptor);
    ~SerialMIDIInput() override;

    bool hasLine() const override { return isAvailable (getLineState()); }

private:
    bool openImpl (Tarv::BStringList* messages) override;
    void closeImpl (int64_t oldHandle) override;
    void dataReceived (SerialPort& port, const uint8_t* bytes, int count) override;
    void inputClosed (SerialPort& port) override;
};

} // namespace Tr
