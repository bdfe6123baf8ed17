#pragma once

#include <cstdint>

namespace Tr
{

class MIDIAlias;

// One whole MIDI message. It usually borrows its bytes, and is valid only during the call that passes it on.
// To keep a message, take a copy.
struct MIDIMessage
{
    MIDIMessage() = default;

    MIDIMessage (const void* bytes, int numBytes, int64_t time = 0) :
        data (static_cast<const uint8_t*> (bytes)),
        length (numBytes),
        timestamp (time)
    {
    }

    MIDIMessage (MIDIMessage&& other) noexcept;
    MIDIMessage& operator= (MIDIMessage&& other) noexcept;

    ~MIDIMessage()
    {
        if (ownsData > 0)
            delete[] data;
    }

    MIDIMessage copy() const; // has bytes of its own

    const uint8_t* data = nullptr;
    int32_t length = 0;
    int64_t timestamp = 0;       // when its bytes were received, by Tarv::steadyMicroseconds; 0: now
    MIDIAlias* source = nullptr; // where it came from; set by the MIDI manager
    int32_t ownsData = 0;        // above 0: `data` was allocated with new[], and the message deletes it
};

} // namespace Tr
