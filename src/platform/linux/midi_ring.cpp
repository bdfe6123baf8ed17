#include "platform/linux/midi_ring.h"

#include <algorithm>
#include <cstring>

namespace platform
{

namespace
{

constexpr size_t headerSize = sizeof (int64_t) + sizeof (uint32_t);

} // namespace

bool MidiRing::add (const uint8_t* data, size_t length, int64_t time)
{
    const auto used = added - consumed.load (std::memory_order_acquire);
    if (length == 0 || length > capacity || used + headerSize + length > capacity)
        return false;

    const auto storedLength = static_cast<uint32_t> (length);
    put (&time, sizeof (time));
    put (&storedLength, sizeof (storedLength));
    put (data, length);
    return true;
}

MidiRing::Message MidiRing::next() const
{
    const auto position = consumed.load (std::memory_order_relaxed);
    if (position == writePosition())
        return {};

    Message message;
    message.position = position;
    get (position, &message.time, sizeof (message.time));
    get (position + sizeof (message.time), &message.length, sizeof (message.length));
    return message;
}

void MidiRing::copy (const Message& message, uint8_t* to) const
{
    get (message.position + headerSize, to, message.length);
}

void MidiRing::drop (const Message& message)
{
    consumed.store (message.position + headerSize + message.length, std::memory_order_release);
}

void MidiRing::put (const void* from, size_t length)
{
    const auto start = static_cast<size_t> (added % capacity);
    const auto first = std::min (length, capacity - start);
    std::memcpy (bytes.get() + start, from, first);
    std::memcpy (bytes.get(), static_cast<const uint8_t*> (from) + first, length - first);
    added += length;
}

void MidiRing::get (uint64_t position, void* to, size_t length) const
{
    const auto start = static_cast<size_t> (position % capacity);
    const auto first = std::min (length, capacity - start);
    std::memcpy (to, bytes.get() + start, first);
    std::memcpy (static_cast<uint8_t*> (to) + first, bytes.get(), length - first);
}

} // namespace platform
