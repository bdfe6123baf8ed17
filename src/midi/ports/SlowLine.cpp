#include "midi/ports/SlowLine.h"

#include "midi/ports/HeldNotes.h"

#include <algorithm>

namespace Tr
{

using Tarv::SendQueue;
using Bytes = SendQueue::Bytes;
using Fate = SendQueue::Fate;

namespace
{

constexpr size_t maxQueued = 1366;  // in messages; 4 KiB if all are notes
constexpr int longestSearch = 4096; // in messages

constexpr uint8_t clock = 0xF8, activeSensing = 0xFE, systemReset = 0xFF;

uint8_t kindOf (Bytes message)
{
    return message[0] & 0xF0;
}

bool isShort (Bytes message)
{
    return message.size() <= 3 && message[0] < 0xF0;
}

bool isNoteOn (Bytes message)
{
    return message.size() == 3 && kindOf (message) == 0x90 && message[2] > 0;
}

bool isNoteOff (Bytes message)
{
    return message.size() == 3 && (kindOf (message) == 0x80 || (kindOf (message) == 0x90 && message[2] == 0));
}

// Whether a new value of this controller replaces an older one. Some controllers are steps of a longer
// message, and others are commands, so all their values must be sent.
bool isControllerValue (uint8_t number)
{
    return number != 0 && number != 6 && number != 32 && number != 38 && (number < 96 || number > 101)
           && number < 120;
}

bool isValue (Bytes message)
{
    switch (kindOf (message))
    {
        case 0xA0:
        case 0xD0:
        case 0xE0:
            return true;
        case 0xB0:
            return message.size() == 3 && isControllerValue (message[1]);
        default:
            return false;
    }
}

// Whether both concern the same note, controller, bend or pressure.
bool isSameSubject (Bytes one, Bytes other)
{
    const bool hasNumber = kindOf (one) < 0xC0;
    return (one[0] & 0x0F) == (other[0] & 0x0F) && (! hasNumber || one[1] == other[1]);
}

// Whether `message` must stay behind `waiting`, because `waiting` may change any value.
bool isBarrier (Bytes waiting, Bytes message)
{
    return waiting.size() > 3 || waiting[0] == 0xF0 || waiting[0] == systemReset
           || (kindOf (waiting) == 0xB0 && waiting.size() == 3 && waiting[1] >= 120
               && (waiting[0] & 0x0F) == (message[0] & 0x0F));
}

// Returns the last waiting message that the new one makes obsolete, or null.
SendQueue::Message* findVoid (SendQueue::Messages& waiting, Bytes message)
{
    const bool endsNote = isNoteOff (message);
    if (! endsNote && ! isValue (message))
        return nullptr;

    const auto end = waiting.rbegin() + std::min<std::ptrdiff_t> (longestSearch, std::ssize (waiting));
    for (auto place = waiting.rbegin(); place != end; ++place)
    {
        const Bytes older = place->bytes;
        if (isBarrier (older, message))
            return nullptr;
        const bool isSameKind =
            endsNote ? isNoteOn (older) || isNoteOff (older) : kindOf (older) == kindOf (message);
        if (isShort (older) && isSameKind && isSameSubject (older, message))
            return place->taken > 0 || (endsNote && isNoteOff (older)) ? nullptr : &*place;
    }
    return nullptr;
}

} // namespace

Fate admitToSlowLine (SendQueue::Messages& waiting, Bytes message)
{
    const bool isFull = waiting.size() >= maxQueued;
    if (message.empty() || message[0] == activeSensing || (message[0] == clock && isFull))
        return Fate::settled;
    if (! isShort (message) || ! isFull)
        return Fate::waits;
    if (isNoteOn (message))
        return Fate::refused;
    if (auto* const older = findVoid (waiting, message))
    {
        older->bytes.assign (message.begin(), message.end());
        return Fate::settled;
    }
    return Fate::waits;
}

bool endsSound (const SendQueue::Message& message)
{
    const auto length = static_cast<int> (message.bytes.size());
    return HeldNotes::isEnding (message.bytes.data(), length)
           || HeldNotes::endsAll (message.bytes.data(), length);
}

} // namespace Tr
