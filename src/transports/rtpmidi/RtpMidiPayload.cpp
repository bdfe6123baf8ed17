#include "transports/rtpmidi/RtpMidiPayload.h"

#include "midi/ports/ByteParser.h"

#include <algorithm>
#include <array>
#include <vector>

namespace Tr
{

using Bytes = std::span<const uint8_t>;

//--- The list of commands

namespace
{

constexpr uint8_t cancelled = 0xF4, unterminated = 0xF5;

// The length of a delta time; 0 when there is none. Some drivers send five bytes.
size_t measureDelta (Bytes bytes)
{
    constexpr size_t longest = 5;
    for (size_t i = 0; i < std::min (bytes.size(), longest); ++i)
        if (bytes[i] < 0x80)
            return i + 1;
    return 0;
}

// Begins with F0 or F7. Returns the bytes used; 0 when the rest of the list makes no sense.
size_t parseSegment (Bytes bytes, const std::function<void (Bytes)>& function)
{
    const auto found = std::find_if (bytes.begin() + 1, bytes.end(), [] (auto byte) { return byte >= 0x80; });
    if (found == bytes.end())
        return 0;
    const auto end = static_cast<size_t> (found - bytes.begin());
    const size_t start = bytes[0] == 0xF0 ? 0 : 1;
    switch (bytes[end])
    {
        case 0xF0:
            if (end > start)
                function (bytes.subspan (start, end - start));
            return end + 1;
        case 0xF7:
            function (bytes.subspan (start, end + 1 - start));
            return end + 1;
        case cancelled:
        case unterminated:
        {
            std::vector<uint8_t> closed (bytes.begin() + static_cast<int> (start), found);
            closed.push_back (0xF7);
            function (closed);
            return end + 1;
        }
        default:
            return 0;
    }
}

} // namespace

void parseRtpMidiCommandList (Bytes list, bool firstHasDelta, const std::function<void (Bytes)>& function)
{
    uint8_t runningStatus = 0;
    for (bool hasDelta = firstHasDelta; ! list.empty(); hasDelta = true)
    {
        if (hasDelta)
        {
            const auto size = measureDelta (list);
            list = list.subspan (size);
            if (size == 0 || list.empty())
                return;
        }

        const bool hasStatus = list[0] >= 0x80;
        const auto status = hasStatus ? list[0] : runningStatus;
        if (status == 0)
            return;
        if (status == 0xF0 || status == 0xF7)
        {
            runningStatus = 0;
            const auto size = parseSegment (list, function);
            if (size == 0)
                return;
            list = list.subspan (size);
            continue;
        }
        if (status < 0xF8)
            runningStatus = status < 0xF0 ? status : 0;
        if (hasStatus)
            list = list.subspan (1);

        const auto length = static_cast<size_t> (midiMessageLength (status));
        if (length == 0)
            continue; // undefined
        if (length - 1 > list.size())
            return;
        std::array<uint8_t, 3> message{ status };
        std::copy_n (list.begin(), length - 1, message.begin() + 1);
        function ({ message.data(), length });
        list = list.subspan (length - 1);
    }
}

//--- The journal

namespace
{

constexpr size_t headerSize = 3; // of the journal and of each channel in it

size_t readLength (Bytes bytes)
{
    return (bytes[0] & 3U) << 8 | bytes[1];
}

// The chapters of a channel follow each other in a fixed order. Returns that of the notes; empty without one.
Bytes findNoteChapter (Bytes channel)
{
    enum Chapter : uint8_t
    {
        program = 0x80,
        control = 0x40,
        parameter = 0x20,
        wheel = 0x10,
        notes = 0x08
    };

    const auto contents = channel[2];
    size_t position = headerSize;
    if ((contents & program) != 0)
        position += 3;
    if ((contents & control) != 0)
    {
        if (position >= channel.size())
            return {};
        position += 1 + 2 * ((channel[position] & 0x7FU) + 1);
    }
    if ((contents & parameter) != 0)
    {
        if (position + 2 > channel.size())
            return {};
        position += std::max<size_t> (readLength (channel.subspan (position)), 2);
    }
    if ((contents & wheel) != 0)
        position += 2;
    return (contents & notes) == 0 || position + 2 > channel.size() ? Bytes() : channel.subspan (position);
}

void addEndedNotes (Bytes channel, RtpMidiNotes& ended)
{
    const auto chapter = findNoteChapter (channel);
    if (chapter.empty())
        return;
    const size_t first = chapter[1] >> 4, last = chapter[1] & 0x0F;
    size_t count = chapter[0] & 0x7F; // of notes that are on
    if (count == 127 && first == 15 && last == 0)
        count = 128;
    const size_t start = 2 + 2 * count, number = channel[0] >> 3 & 0x0F;
    for (size_t i = first; i <= last && start + i - first < chapter.size(); ++i)
        for (size_t bit = 0; bit < 8; ++bit)
            if ((chapter[start + i - first] & 0x80 >> bit) != 0)
                ended.set (128 * number + 8 * i + bit);
}

} // namespace

std::optional<RtpMidiNotes> readRtpMidiJournal (Bytes journal)
{
    constexpr uint8_t hasSystem = 0x40, hasChannels = 0x20;
    constexpr size_t shortestSystem = 2;

    if (journal.size() < headerSize)
        return std::nullopt;
    auto rest = journal.subspan (headerSize);
    if ((journal[0] & hasSystem) != 0)
    {
        if (rest.size() < 2)
            return std::nullopt;
        const auto size = readLength (rest);
        if (size < shortestSystem || size > rest.size())
            return std::nullopt;
        rest = rest.subspan (size);
    }

    RtpMidiNotes ended;
    const int channelCount = (journal[0] & hasChannels) != 0 ? (journal[0] & 0x0F) + 1 : 0;
    for (int i = 0; i < channelCount; ++i)
    {
        if (rest.size() < headerSize)
            return std::nullopt;
        const auto size = readLength (rest);
        if (size < headerSize || size > rest.size())
            return std::nullopt;
        addEndedNotes (rest.first (size), ended);
        rest = rest.subspan (size);
    }
    return ended;
}

} // namespace Tr
