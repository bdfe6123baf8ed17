#pragma once

#include "midi/ports/MIDIMessage.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

namespace Tr
{

// Puts System Exclusive messages together again: those of 7 bits, which MIDI 1.0 knows too, and those of 8
// bits. Each group, and each stream of 8 bits in it, is a message of its own.
class UMPSysExDecoder
{
public:
    // Bytes and messages are valid during the call.
    class Listener
    {
    public:
        virtual ~Listener() = default;

        // The bytes of one packet, with F0 and F7 where the message begins and ends.
        virtual void onSysEx7Packet (int /*group*/, const uint8_t* /*bytes*/, int /*length*/) {}

        virtual void onSysEx7Message (int /*group*/, const MIDIMessage&) {}

        virtual void onSysEx8Packet (int /*group*/, int /*streamId*/, const uint8_t* /*bytes*/,
                                     int /*length*/, bool /*isStart*/, bool /*isEnd*/, bool /*isAbort*/)
        {
        }

        virtual void onSysEx8Message (int /*group*/, int /*streamId*/, const uint8_t* /*bytes*/,
                                      int /*length*/)
        {
        }
    };

    explicit UMPSysExDecoder (Listener& listenerOfMessages) : listener (listenerOfMessages) {}

    // A whole packet. False when it carries no System Exclusive data, or is malformed.
    bool decode (const uint8_t* packet);

    void dropOpenStreams() { streams.clear(); }

    int groupFilter = -1; // any
    bool joins7 = true;   // Whether there are messages besides packets.
    bool joins8 = false;

    static constexpr size_t maxLength = 1024 * 1024; // A longer message is dropped.

private:
    struct Part;

    bool join (const Part&, std::vector<uint8_t>& message);

    Listener& listener;
    std::map<uint32_t, std::vector<uint8_t>> streams; // by type, group and stream
};

} // namespace Tr
