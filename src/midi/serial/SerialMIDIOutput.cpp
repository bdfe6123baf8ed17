#include "midi/serial/SerialMIDIOutput.h"

#include "midi/serial/SerialPort.h"

namespace Tr
{

SerialMIDIOutput::SerialMIDIOutput (const SerialMIDIPortDescriptor& descriptor) :
    MidiOutputBase (descriptor.clone()),
    SerialMIDIConnection (*descriptor.device, deviceOutput)
{
}

SerialMIDIOutput::~SerialMIDIOutput()
{
    close();
}

bool SerialMIDIOutput::openImpl (Tarv::BStringList* messages)
{
    if (! connect (displayName(), messages))
        return false;
    getSerialPort()->listeners.add (this);
    handle = 1;
    return true;
}

void SerialMIDIOutput::closeImpl (int64_t)
{
    getSerialPort()->listeners.remove (this);
    disconnect();
}

bool SerialMIDIOutput::send (const MIDIMessage& message)
{
    auto* const port = isOpen() ? getSerialPort() : nullptr;
    return port != nullptr && port->write (message.data, message.length) == message.length;
}

bool SerialMIDIOutput::hasLine() const
{
    return isAvailable (getLineState());
}

void SerialMIDIOutput::outputReturned (SerialPort&)
{
    reportReturn();
}

} // namespace Tr
