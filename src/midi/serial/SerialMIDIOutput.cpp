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
    handle = connect (messages);
    return isOpen();
}

void SerialMIDIOutput::closeImpl (int64_t)
{
    disconnect();
}

bool SerialMIDIOutput::send (const MIDIMessage& message)
{
    auto* const port = isOpen() ? getSerialPort() : nullptr;
    return port != nullptr && port->write (message.data, message.length) == message.length;
}

} // namespace Tr
