#pragma once

#include <cstdint>
#include <vector>

namespace Tr
{

// Length of the whole message with this status byte; 0 when it is not fixed.
int midiMessageLength (uint8_t status);

// Makes complete MIDI 1.0 messages out of a stream of bytes. A short message allocates nothing.
//
// Running status is restored. A real-time byte inside another message comes out at once. SysEx comes
// out in pieces of at most 2048 bytes. A message that another one interrupts comes out unfinished.
class ByteParser
{
public:
    class Output
    {
    public:
        virtual void parsed (const uint8_t* data, int length) = 0;

    protected:
        ~Output() = default;
    };

    ByteParser();

    // Returns the number of bytes that came out.
    int parse (const uint8_t* bytes, int length, Output& output);

    void reset();

    static constexpr int maxMessageLength = 2048;

private:
    int parseStatus (uint8_t byte, Output& output);
    int parseData (uint8_t byte, Output& output);
    int flush (Output& output);

    std::vector<uint8_t> buffer; // the message that is being put together
    int expect = 0;              // data bytes still to come; 3 inside a SysEx
    uint8_t runningStatus = 0;   // 0 when there is none
};

} // namespace Tr
