#pragma once

#include "midi/ports/MIDIMessage.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <vector>

namespace Tr
{

// Joins packets to System Exclusive messages: those with 7 bits in each byte, as in MIDI 1.0, and those with
// 8 bits. Each group can have one unfinished message with 7 bits, and one with 8 bits for each stream.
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

    // Takes one whole packet. Returns false if it contains no System Exclusive data, is malformed, or belongs
    // to a group that is filtered out.
    bool decode (const uint8_t* packet);

    void dropOpenStreams() { streams.clear(); }

    int groupFilter = -1; // -1: all groups are accepted
    bool joins7 = true;   // whether packets are also joined to messages
    bool joins8 = false;

    static constexpr size_t maxLength = 1024 * 1024; // longer messages are dropped

private:
    struct Part;

    bool join (const Part&, std::vector<uint8_t>& message);

    Listener& listener;
    std::map<uint32_t, std::vector<uint8_t>> streams; // unfinished messages, by type, group and stream
};

} // namespace Tr
