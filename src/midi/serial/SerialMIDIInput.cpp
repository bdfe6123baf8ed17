#include "midi/serial/SerialMIDIInput.h"

#include "foundation/Clock.h"

namespace Tr
{

SerialMIDIInput::SerialMIDIInput (const SerialMIDIPortDescriptor& descriptor) :
    MidiInputBase (descriptor.clone()),
    SerialMIDIConnection (*descriptor.device, deviceInput)
{
}

SerialMIDIInput::~SerialMIDIInput()
{
    close();
}

bool SerialMIDIInput::openImpl (Tarv::BStringList* messages)
{
    if (! connect (messages))
        return false;
    openTime = Tarv::millisecondsSinceStart();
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
    // The message may make the manager give this port up.
    const auto self = weak_from_this().lock();
    if (self == nullptr)
        return;

    MIDIMessage message (bytes, count, stampTimes ? Tarv::millisecondsSinceStart() - openTime : 0);
    deliver (message);
}

} // namespace Tr
