#include "midi/ports/ByteParser.h"

namespace Tr
{

namespace
{

enum Expected
{
    nothing = 0,
    oneByte = 1,
    twoBytes = 2,
    endOfSysEx = 3
};

constexpr uint8_t sysExStart = 0xF0;
constexpr uint8_t sysExEnd = 0xF7;

} // namespace

int midiMessageLength (uint8_t status)
{
    static constexpr int channelLengths[] = { 3, 3, 3, 3, 2, 2, 3 };
    static constexpr int systemLengths[] = { 0, 2, 3, 2, 0, 0, 1, 0, 1, 0, 1, 1, 1, 0, 1, 1 };
    if (status < 0x80)
        return 0;
    return status < 0xF0 ? channelLengths[(status >> 4) - 8] : systemLengths[status & 15];
}

ByteParser::ByteParser()
{
    buffer.reserve (128);
}

void ByteParser::reset()
{
    buffer.clear();
    expect = nothing;
    runningStatus = 0;
}

int ByteParser::parse (const uint8_t* bytes, int length, Output& output)
{
    int out = 0;
    for (const auto* end = bytes + length; bytes != end; ++bytes)
        out += *bytes < 0x80 ? parseData (*bytes, output) : parseStatus (*bytes, output);
    return out;
}

int ByteParser::parseStatus (uint8_t byte, Output& output)
{
    const auto length = midiMessageLength (byte);
    if (length == 1 || (length == 0 && byte != sysExStart && byte != sysExEnd))
    {
        output.parsed (&byte, 1); // What is being put together goes on after it.
        return 1;
    }

    int out = 0;
    if (byte != sysExEnd || expect == oneByte || expect == twoBytes)
        out = flush (output);

    buffer.push_back (byte);
    runningStatus = byte < sysExStart ? byte : 0;
    if (byte == sysExEnd)
    {
        expect = nothing;
        return out + flush (output);
    }
    expect = length == 0 ? endOfSysEx : length - 1;
    return out;
}

int ByteParser::parseData (uint8_t byte, Output& output)
{
    if (buffer.empty() && runningStatus != 0)
    {
        buffer.push_back (runningStatus);
        expect = midiMessageLength (runningStatus) - 1;
    }
    buffer.push_back (byte);

    const auto length = static_cast<int> (buffer.size());
    const auto isComplete = (expect == oneByte || expect == twoBytes) && length == expect + 1;
    if (! isComplete && length < maxMessageLength)
        return 0;

    if (expect != endOfSysEx)
        expect = nothing;
    return flush (output);
}

int ByteParser::flush (Output& output)
{
    const auto length = static_cast<int> (buffer.size());
    if (length > 0)
        output.parsed (buffer.data(), length);
    buffer.clear();
    return length;
}

} // namespace Tr
