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
    const std::lock_guard hold (sysExLock);
    sysEx.clear();
}

bool SerialMIDIOutput::write (const uint8_t* bytes, size_t count)
{
    auto* const port = getSerialPort();
    const auto length = static_cast<int> (count);
    return port != nullptr && port->write (bytes, length) == length;
}

bool SerialMIDIOutput::send (const MIDIMessage& message)
{
    constexpr uint8_t start = 0xF0, end = 0xF7;
    constexpr size_t longest = 1 << 20; // A SysEx that never ends must not take all memory.
    if (! isOpen() || message.length <= 0)
        return false;

    const auto* const bytes = message.data;
    const auto count = static_cast<size_t> (message.length);
    std::vector<uint8_t> whole;
    {
        const std::lock_guard hold (sysExLock);
        const bool isNext = ! sysEx.empty() && (bytes[0] < 0x80 || bytes[0] == end);
        const bool isLast = bytes[count - 1] == end;
        if (isNext || (bytes[0] == start && ! isLast))
        {
            if (! isNext)
                sysEx.clear();
            sysEx.insert (sysEx.end(), bytes, bytes + count);
            if (! isLast && sysEx.size() < longest)
                return true;
            whole.swap (sysEx);
        }
    }
    return whole.empty() ? write (bytes, count) : write (whole.data(), whole.size());
}

} // namespace Tr
