#include "midi/ports/ByteParser.h"

#include "foundation/ErrorMessageCallback.h"

#include <algorithm>

namespace Tr
{

namespace
{

constexpr uint8_t sysExStart = 0xF0;
constexpr uint8_t sysExEnd = 0xF7;
constexpr uint8_t firstRealtime = 0xF8;
constexpr size_t storageToKeep = 4096;

bool isData (uint8_t byte)
{
    return byte < 0x80;
}

} // namespace

int midiMessageLength (uint8_t status)
{
    static constexpr int channelLengths[] = { 3, 3, 3, 3, 2, 2, 3 };
    static constexpr int systemLengths[] = { 0, 2, 3, 2, 0, 0, 1, 0, 1, 0, 1, 1, 1, 0, 1, 1 };
    if (isData (status))
        return 0;
    return status < sysExStart ? channelLengths[(status >> 4) - 8] : systemLengths[status & 15];
}

bool isWholeMessage (const uint8_t* bytes, int length)
{
    if (length <= 0 || length > longestSysEx || isData (bytes[0]) || bytes[0] == sysExEnd)
        return false;
    const bool isSysEx = bytes[0] == sysExStart;
    if (isSysEx ? length < 2 || bytes[length - 1] != sysExEnd
                : length != std::max (midiMessageLength (bytes[0]), 1))
        return false;
    return std::all_of (bytes + 1, bytes + length - (isSysEx ? 1 : 0), isData);
}

ByteParser::ByteParser (Source sourceOfBytes) : source (sourceOfBytes) {}

bool ByteParser::parseBytes (const uint8_t* bytes, int length, Output& output)
{
    bool isComplete = true;
    if (dropWanted.load() && dropWanted.exchange (false))
    {
        count = 0;
        dropSysEx();
    }
    if (source == packets)
    {
        count = 0;
        isInSysEx = ! sysEx.empty();
    }
    for (const auto* end = bytes + length; bytes != end; ++bytes)
        if (*bytes >= firstRealtime)
            output.parsed (bytes, 1);
        else if (isData (*bytes))
            isComplete &= parseData (*bytes, output);
        else
            parseStatus (*bytes, output);
    return isComplete;
}

void ByteParser::parseStatus (uint8_t byte, Output& output)
{
    const bool isEnd = byte == sysExEnd && isInSysEx && ! isSkipping;
    if (isEnd)
    {
        sysEx.push_back (byte);
        output.parsed (sysEx.data(), static_cast<int> (sysEx.size()));
    }
    // Drops an unfinished SysEx. On a line, every status byte interrupts a SysEx. From other sources, only F0
    // and F7 do.
    if (byte == sysExStart || byte == sysExEnd || source == line)
        dropSysEx();
    isInSysEx = byte == sysExStart;
    if (isInSysEx)
        sysEx.push_back (byte);

    if (const auto length = midiMessageLength (byte); length > 1)
    {
        message[0] = byte;
        count = 1;
    }
    else if (byte == sysExStart || byte == sysExEnd)
        count = 0;
    else
        output.parsed (&byte, 1); // doesn't interrupt a short message
}

// Returns false if this byte makes a SysEx too long.
bool ByteParser::parseData (uint8_t byte, Output& output)
{
    if (isInSysEx && ! isSkipping)
    {
        if (sysEx.size() < longestSysEx - 1)
        {
            sysEx.push_back (byte);
            return true;
        }
        dropSysEx();
        sysEx.push_back (sysExStart); // the SysEx counts as open until it ends
        isInSysEx = isSkipping = true;
        return false;
    }
    if (isInSysEx || count == 0)
        return true;

    message[count++] = byte;
    if (const auto length = midiMessageLength (message[0]); count == length)
    {
        count = message[0] < sysExStart ? 1 : 0; // running status
        output.parsed (message, length);
    }
    return true;
}

void ByteParser::dropSysEx()
{
    sysEx.clear();
    if (sysEx.capacity() > storageToKeep)
        sysEx.shrink_to_fit();
    isInSysEx = isSkipping = false;
}

void logDroppedSysEx (const Tarv::BString& nameOfSource)
{
    Tarv::logError ("%s: a SysEx of more than 1 MiB was dropped.", nameOfSource.c_str());
}

} // namespace Tr
