#include "midi/ports/MIDIMessage.h"

#include <algorithm>
#include <utility>

namespace Tr
{

MIDIMessage::MIDIMessage (MIDIMessage&& other) noexcept :
    data (other.data),
    length (other.length),
    timestamp (other.timestamp),
    source (other.source),
    ownsData (std::exchange (other.ownsData, 0))
{
}

MIDIMessage& MIDIMessage::operator= (MIDIMessage&& other) noexcept
{
    std::swap (data, other.data);
    std::swap (length, other.length);
    std::swap (timestamp, other.timestamp);
    std::swap (source, other.source);
    std::swap (ownsData, other.ownsData);
    return *this;
}

MIDIMessage MIDIMessage::copy() const
{
    auto* bytes = new uint8_t[static_cast<size_t> (length)];
    std::copy_n (data, length, bytes);

    MIDIMessage result (bytes, length, timestamp);
    result.source = source;
    result.ownsData = 1;
    return result;
}

} // namespace Tr
