#pragma once

#include "midi/ports/MidiOutputBase.h"
#include "midi/serial/SerialMIDIConnection.h"
#include "midi/serial/SerialMIDIPortDescriptor.h"

namespace Tr
{

// Sends MIDI as bytes to a serial port.
class SerialMIDIOutput : public MidiOutputBase, public SerialMIDIConnection
{
public:
    explicit SerialMIDIOutput (const SerialMIDIPortDescriptor& descriptor);
    ~SerialMIDIOutput() override;

    bool send (const MIDIMessage& message) override;

private:
    bool openImpl (Tarv::BStringList* messages) override;
    void closeImpl (int64_t oldHandle) override;
};

} // namespace Tr
