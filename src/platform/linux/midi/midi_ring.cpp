#include "platform/linux/midi/midi_ring.h"

#include <algorithm>
#include <cstring>

namespace platform
{

namespace
{

constexpr size_t headerSize = sizeof (int64_t) + sizeof (uint32_t);

size_t storedSize (size_t length)
{
    return length > MidiRing::longestInside ? sizeof (const uint8_t*) : length;
}

} // namespace

bool MidiRing::add (const uint8_t* data, size_t length, int64_t time)
{
    if (length == 0)
        return false;
    if (! outside.empty())
        freeOutside();
    if (length <= longestInside)
        return put (data, length, static_cast<uint32_t> (length), time);
    if (length > maxOutside - outsideBytes)
        return false;

    Outside added{ std::make_unique_for_overwrite<uint8_t[]> (length), length, writePosition() };
    std::memcpy (added.bytes.get(), data, length);
    const auto* address = added.bytes.get();
    outside.push_back (std::move (added));
    if (! put (&address, sizeof (address), static_cast<uint32_t> (length), time))
    {
        outside.pop_back();
        return false;
    }
    outsideBytes += length;
    return true;
}

bool MidiRing::addGap()
{
    return put (nullptr, 0, 0, 0);
}

bool MidiRing::hasRoom (size_t length)
{
    freeOutside();
    const auto used = writePosition() - consumed.load (std::memory_order_acquire);
    return used + headerSize + storedSize (length) <= capacity
           && (length <= longestInside || length <= maxOutside - outsideBytes);
}

bool MidiRing::put (const void* data, size_t stored, uint32_t length, int64_t time)
{
    const auto position = written.load (std::memory_order_relaxed);
    if (position - consumed.load (std::memory_order_acquire) + headerSize + stored > capacity)
        return false;
    write (position, &time, sizeof (time));
    write (position + sizeof (time), &length, sizeof (length));
    if (stored > 0)
        write (position + headerSize, data, stored);
    written.store (position + headerSize + stored, std::memory_order_release);
    return true;
}

void MidiRing::freeOutside()
{
    const auto done = consumed.load (std::memory_order_acquire);
    for (; ! outside.empty() && outside.front().position < done; outside.pop_front())
        outsideBytes -= outside.front().length;
}

std::optional<MidiRing::Message> MidiRing::next() const
{
    const auto position = consumed.load (std::memory_order_relaxed);
    if (position == writePosition())
        return std::nullopt;

    Message message;
    message.position = position;
    read (position, &message.time, sizeof (message.time));
    read (position + sizeof (message.time), &message.length, sizeof (message.length));
    return message;
}

void MidiRing::copy (const Message& message, size_t from, size_t length, uint8_t* to) const
{
    const auto start = message.position + headerSize;
    if (message.length <= longestInside)
        return read (start + from, to, length);
    const uint8_t* address = nullptr;
    read (start, &address, sizeof (address));
    std::memcpy (to, address + from, length);
}

void MidiRing::drop (const Message& message)
{
    consumed.store (message.position + headerSize + storedSize (message.length), std::memory_order_release);
}

void MidiRing::write (uint64_t position, const void* from, size_t length)
{
    const auto start = static_cast<size_t> (position % capacity);
    const auto first = std::min (length, capacity - start);
    std::memcpy (bytes.get() + start, from, first);
    std::memcpy (bytes.get(), static_cast<const uint8_t*> (from) + first, length - first);
}

void MidiRing::read (uint64_t position, void* to, size_t length) const
{
    const auto start = static_cast<size_t> (position % capacity);
    const auto first = std::min (length, capacity - start);
    std::memcpy (to, bytes.get() + start, first);
    std::memcpy (static_cast<uint8_t*> (to) + first, bytes.get(), length - first);
}

} // namespace platform
