#include "midi2/UMPSysExDecoder.h"

#include "foundation/ErrorMessageCallback.h"

#include <algorithm>
#include <span>

namespace Tr
{

using Tarv::logWarning;

struct UMPSysExDecoder::Part
{
    int bits; // 7 or 8
    int streamId;
    uint32_t key;
    bool isStart, isEnd;
    std::span<const uint8_t> bytes;
};

bool UMPSysExDecoder::decode (const uint8_t* packet)
{
    const int type = packet[0] >> 4, group = packet[0] & 0x0F;
    if ((groupFilter >= 0 && group != groupFilter) || (type != 3 && type != 5))
        return false;

    const bool isSeven = type == 3;
    const int status = packet[1] >> 4, count = packet[1] & 0x0F;
    const int streamId = isSeven ? 0 : packet[2];
    Part part{ isSeven ? 7 : 8,
               streamId,
               static_cast<uint32_t> (type << 12 | group << 8 | streamId),
               status <= 1,
               status == 0 || status == 3,
               {} };
    if (! isSeven && status == 3 && count == 15)
    {
        listener.onSysEx8Packet (group, streamId, packet + 3, 0, false, true, true);
        streams.erase (part.key);
        return true;
    }
    if (status > 3 || count > (isSeven ? 6 : 13))
    {
        logWarning ("received invalid UMP Sys-Ex %d with status=%d length=%d", part.bits, status, count);
        return false;
    }

    uint8_t bytes[13]; // Room for F0, 6 bytes and F7, or for 13 bytes.
    auto* end = bytes;
    if (isSeven)
    {
        if (part.isStart)
            *end++ = 0xF0;
        end = std::transform (packet + 2, packet + 2 + count, end, [] (uint8_t byte) { return byte & 0x7F; });
        if (part.isEnd)
            *end++ = 0xF7;
    }
    else
        end = std::copy (packet + 3, packet + 3 + count, end);
    part.bytes = { bytes, end };

    std::vector<uint8_t> message;
    const bool isComplete = (isSeven ? joins7 : joins8) && join (part, message);
    const std::span<const uint8_t> whole = message.empty() ? part.bytes : message;
    const auto length = static_cast<int> (whole.size());
    if (isSeven)
    {
        listener.onSysEx7Packet (group, bytes, static_cast<int> (part.bytes.size()));
        if (isComplete)
            listener.onSysEx7Message (group, MIDIMessage (whole.data(), length));
    }
    else
    {
        listener.onSysEx8Packet (group, streamId, bytes, count, part.isStart, part.isEnd, false);
        if (isComplete)
            listener.onSysEx8Message (group, streamId, whole.data(), length);
    }
    return true;
}

// Returns whether the message is complete. Leaves `message` empty if the packet contains all of it.
bool UMPSysExDecoder::join (const Part& part, std::vector<uint8_t>& message)
{
    if (part.isStart && part.isEnd)
    {
        streams.erase (part.key);
        return true;
    }

    auto stream = streams.find (part.key);
    if (part.isStart)
    {
        if (stream == streams.end())
            stream = streams.try_emplace (part.key).first;
        else if (! stream->second.empty())
            logWarning ("interrupted ongoing UMP Sys-Ex %d stream %d: discard %d previous bytes.", part.bits,
                        part.streamId, static_cast<int> (stream->second.size()));
        stream->second.clear();
    }
    if (stream == streams.end())
        return false;

    auto& bytes = stream->second;
    if (bytes.size() + part.bytes.size() > maxLength)
    {
        logWarning ("UMP Sys-Ex %d stream %d is too long: discard %d bytes.", part.bits, part.streamId,
                    static_cast<int> (bytes.size()));
        streams.erase (stream);
        return false;
    }
    bytes.insert (bytes.end(), part.bytes.begin(), part.bytes.end());
    if (! part.isEnd)
        return false;
    message.swap (bytes);
    streams.erase (stream);
    return true;
}

} // namespace Tr
