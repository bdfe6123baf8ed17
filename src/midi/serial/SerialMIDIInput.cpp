#include "midi/serial/SerialMIDIInput.h"

#include "foundation/Clock.h"

namespace Tr
{

SerialMIDIInput::SerialMIDIInput (const SerialMIDIPortDescriptor& descriptor) :
    MidiInputBase (descriptor.clone(), ByteParser::line),
    SerialMIDIConnection (*descriptor.device, deviceInput)
{
}

SerialMIDIInput::~SerialMIDIInput()
{
    close();
}

bool SerialMIDIInput::openImpl (Tarv::BStringList* messages)
{
    if (! connect (displayName(), messages))
        return false;
    getSerialPort()->listeners.add (this);
    handle = 1;
    return true;
}

void SerialMIDIInput::closeImpl (int64_t)
{
    getSerialPort()->listeners.remove (this);
    disconnect();
}

void SerialMIDIInput::dataReceived (SerialPort&, const uint8_t* bytes, int count)
{
    // A listener may make the manager release this port. `self` keeps it alive.
    if (const auto self = weak_from_this().lock())
        deliver (bytes, count, Tarv::steadyMicroseconds());
}

void SerialMIDIInput::inputClosed (SerialPort&)
{
    dropUnfinished();
    endNotes();
}

} // namespace Tr
