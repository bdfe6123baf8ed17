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
    sysEx.reset();
}

bool SerialMIDIOutput::send (const MIDIMessage& message)
{
    if (! isOpen() || message.length <= 0)
        return false;

    std::vector<uint8_t> whole;
    const auto bytes = sysEx.join (message, whole);
    if (bytes.empty())
        return true;
    auto* const port = getSerialPort();
    const auto length = static_cast<int> (bytes.size());
    return port != nullptr && port->write (bytes.data(), length) == length;
}

} // namespace Tr
