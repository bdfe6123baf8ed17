#include "transports/rtpmidi/RtpMidiPacket.h"

#include "foundation/BLogger.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/Utf8.h"

namespace Tr
{

using Tarv::BString;
using Bytes = std::span<const uint8_t>;

namespace
{

constexpr uint32_t protocolVersion = 2;
constexpr int payloadType = 97;
constexpr size_t nameStart = 16, rtpHeaderSize = 12, clockSyncSize = 36, feedbackSize = 12;

// The header of the MIDI section, which follows the RTP header.
constexpr uint8_t isLong = 0x80, hasJournalBit = 0x40, hasFirstDelta = 0x20;
constexpr int longestShortList = 15;

uint64_t read (Bytes bytes, size_t start, size_t count)
{
    uint64_t number = 0;
    for (const auto byte : bytes.subspan (start, count))
        number = number << 8 | byte;
    return number;
}

uint32_t read32 (Bytes bytes, size_t start)
{
    return static_cast<uint32_t> (read (bytes, start, 4));
}

size_t shortestLength (uint16_t command)
{
    if (hasSessionName (command))
        return nameStart;
    switch (command)
    {
        case RtpMidiPacket::clockSync:
            return clockSyncSize;
        case RtpMidiPacket::feedback:
        case RtpMidiPacket::bitrateLimit:
            return feedbackSize;
        default:
            return 0;
    }
}

} // namespace

//--- Writing

void RtpMidiPacket::add (uint64_t number, int bytes)
{
    for (int shift = 8 * (bytes - 1); shift >= 0; shift -= 8)
        storage[static_cast<size_t> (length++)] = static_cast<uint8_t> (number >> shift);
}

void RtpMidiPacket::begin (Command command)
{
    length = 0;
    add (0xFFFF, 2);
    add (command, 2);
}

RtpMidiPacket& RtpMidiPacket::makeSessionCommand (Command command, uint32_t token, uint32_t ssrc,
                                                  const BString& name)
{
    begin (command);
    add (protocolVersion, 4);
    add (token, 4);
    add (ssrc, 4);
    if (! name.isEmpty())
    {
        const auto text = Tarv::cutUtf8 (name, longestName);
        for (const char c : text.view())
            add (static_cast<uint8_t> (c), 1);
        add (0, 1);
    }
    return *this;
}

RtpMidiPacket& RtpMidiPacket::makeClockSync (uint32_t ssrc, int count, const Times& times)
{
    begin (clockSync);
    add (ssrc, 4);
    add (static_cast<uint64_t> (count), 1);
    add (0, 3);
    for (int i = 0; i < 3; ++i)
        add (i <= count ? times[static_cast<size_t> (i)] : 0, 8);
    return *this;
}

RtpMidiPacket& RtpMidiPacket::makeFeedback (uint32_t ssrc, uint16_t sequence)
{
    begin (feedback);
    add (ssrc, 4);
    add (sequence, 2);
    add (0, 2);
    return *this;
}

// A SysEx in several datagrams looks like this: F0 ... F0, F7 ... F0 and so on, F7 ... F7.
int RtpMidiPacket::makeMidi (uint16_t sequence, uint32_t timestamp, uint32_t ssrc, Bytes message, int offset)
{
    length = 0;
    add (0x80, 1);
    add (payloadType, 1);
    add (sequence, 2);
    add (timestamp, 4);
    add (ssrc, 4);

    const int rest = static_cast<int> (message.size()) - offset;
    const bool isShort = rest + 4 <= longestShortList;
    const int listStart = length + (isShort ? 1 : 2);
    const int prefix = offset > 0 ? 1 : 0;
    const int room = largest - listStart - prefix - 1;
    const int taken = rest > room ? room - 1 : rest;
    const int listLength = prefix + taken + (taken < rest ? 1 : 0);
    add (static_cast<uint64_t> (isShort ? listLength : isLong << 8 | listLength), isShort ? 1 : 2);
    if (prefix > 0)
        add (0xF7, 1);
    for (const auto byte : message.subspan (static_cast<size_t> (offset), static_cast<size_t> (taken)))
        add (byte, 1);
    if (taken < rest)
        add (0xF0, 1);
    return taken;
}

//--- Reading

std::optional<uint16_t> readSessionPacket (Bytes datagram)
{
    if (datagram.size() < 4 || datagram[0] != 0xFF || datagram[1] != 0xFF)
        return std::nullopt;
    return static_cast<uint16_t> (read (datagram, 2, 2));
}

bool hasSessionName (uint16_t command)
{
    return command == RtpMidiPacket::invitation || command == RtpMidiPacket::accepted
           || command == RtpMidiPacket::rejected || command == RtpMidiPacket::bye;
}

bool isTruncated (Bytes datagram)
{
    const auto command = readSessionPacket (datagram);
    return command && datagram.size() < shortestLength (*command);
}

RtpMidiSessionCommand readSessionCommand (Bytes datagram)
{
    constexpr size_t maxByteCount =
        4 * RtpMidiPacket::longestName; // invalid characters make the text shorter
    const auto text = datagram.subspan (nameStart, std::min (datagram.size() - nameStart, maxByteCount));
    const auto name = Tarv::cleanUtf8 (text.data(), static_cast<int> (text.size()));
    return { read32 (datagram, 8), read32 (datagram, 12),
             Tarv::cutUtf8 (name, RtpMidiPacket::longestName).trim() }; // as in the settings
}

RtpMidiClockSync readClockSync (Bytes datagram)
{
    return { read32 (datagram, 4),
             datagram[8],
             { read (datagram, 12, 8), read (datagram, 20, 8), read (datagram, 28, 8) } };
}

uint32_t readBitrateLimit (Bytes datagram)
{
    return read32 (datagram, 8);
}

uint32_t readSsrc (Bytes datagram)
{
    if (const auto content = readMidi (datagram))
        return content->ssrc;
    const auto command = readSessionPacket (datagram);
    if (! command || isTruncated (datagram) || shortestLength (*command) == 0)
        return 0;
    return read32 (datagram, hasSessionName (*command) ? 12 : 4);
}

std::optional<RtpMidiContent> readMidi (Bytes datagram)
{
    if (datagram.size() < rtpHeaderSize || (datagram[0] & 0xC0) != 0x80
        || (datagram[1] & 0x7F) != payloadType)
        return std::nullopt;

    RtpMidiContent content;
    content.sequence = static_cast<uint16_t> (read (datagram, 2, 2));
    content.timestamp = read32 (datagram, 4);
    content.ssrc = read32 (datagram, 8);

    const auto section = datagram.subspan (rtpHeaderSize);
    const size_t headerSize = ! section.empty() && (section[0] & isLong) != 0 ? 2 : 1;
    if (section.size() < headerSize)
        return content;
    const auto size = read (section, 0, headerSize) & (headerSize == 2 ? 0xFFF : 0xF);
    content.firstHasDelta = (section[0] & hasFirstDelta) != 0;
    content.hasJournal = (section[0] & hasJournalBit) != 0;
    content.isWhole = headerSize + size <= section.size();
    if (content.isWhole)
    {
        content.list = section.subspan (headerSize, size);
        if (content.hasJournal)
            content.journal = section.subspan (headerSize + size);
    }
    return content;
}

//--- For the log

BString appleMidiCommandName (uint16_t command)
{
    switch (command)
    {
        case RtpMidiPacket::invitation:
            return "IN (Invitation)";
        case RtpMidiPacket::accepted:
            return "OK (Invitation Accepted)";
        case RtpMidiPacket::rejected:
            return "NO (Invitation Rejected)";
        case RtpMidiPacket::bye:
            return "BY (End Session)";
        case RtpMidiPacket::clockSync:
            return "CK (Synchronization)";
        case RtpMidiPacket::feedback:
            return "RS (Receiver Feedback)";
        case RtpMidiPacket::bitrateLimit:
            return "RL (Bitrate Receive Limit)";
        default:
            break;
    }
    const int first = command >> 8, second = command & 0xFF;
    const auto isPrintable = [] (int c) { return c >= 0x20 && c <= 0x7E; };
    return isPrintable (first) && isPrintable (second) ? BString::format ("%c%c (unknown)", first, second)
                                                       : BString::format ("0x%04X (unknown)", command);
}

static BString describeSessionPacket (uint16_t command, Bytes datagram)
{
    auto text = appleMidiCommandName (command);
    if (isTruncated (datagram) || shortestLength (command) == 0)
        return text + BString::format (" [%d bytes]", static_cast<int> (datagram.size()));
    if (hasSessionName (command))
    {
        const auto fields = readSessionCommand (datagram);
        text += BString::format (" token=0x%08X ssrc=0x%08X", fields.token, fields.ssrc);
        return fields.name.isEmpty() ? text : text + " name='" + fields.name + "'";
    }
    if (command == RtpMidiPacket::clockSync)
    {
        const auto sync = readClockSync (datagram);
        const auto time = [&] (size_t i) { return static_cast<unsigned long long> (sync.times[i]); };
        return text
               + BString::format (" ssrc=0x%08X count=%d ts1=%llu ts2=%llu ts3=%llu", sync.ssrc, sync.count,
                                  time (0), time (1), time (2));
    }
    const auto ssrc = read32 (datagram, 4);
    if (command == RtpMidiPacket::feedback)
        return text
               + BString::format (" ssrc=0x%08X seq=%u", ssrc, static_cast<unsigned> (read (datagram, 8, 2)));
    return text + BString::format (" ssrc=0x%08X limit=%u", ssrc, readBitrateLimit (datagram));
}

BString describeRtpMidiPacket (Bytes datagram)
{
    constexpr int maxShown = 20;
    const auto dump = [] (Bytes bytes)
    { return " [" + BString::hexDump (bytes.data(), static_cast<int> (bytes.size()), maxShown) + "]"; };

    if (datagram.empty())
        return "(uninitialized)";
    if (const auto command = readSessionPacket (datagram))
        return describeSessionPacket (*command, datagram);
    const auto content = readMidi (datagram);
    if (! content)
        return BString::format ("%d bytes (invalid)", static_cast<int> (datagram.size()));

    auto text = BString::format ("MIDI seq=%u (0x%X) ts=%u (0x%X) ssrc=0x%08X", content->sequence,
                                 content->sequence, content->timestamp, content->timestamp, content->ssrc);
    if (! content->isWhole)
        text += " (malformed MIDI command section)";
    else
        text += BString::format (" midi=%d bytes%s", static_cast<int> (content->list.size()),
                                 content->firstHasDelta ? " +ts" : "")
                + (content->list.empty() ? BString() : dump (content->list));
    if (content->hasJournal)
        text += content->journal.empty()
                    ? BString (" (malformed recovery journal)")
                    : BString::format (" journal=%d bytes", static_cast<int> (content->journal.size()))
                          + dump (content->journal);
    return text;
}

bool isRtpMidiPacketLogged (Bytes datagram)
{
    constexpr int informationLevel = 3;
    const auto& logger = *Tarv::BLogger::instance();
    const auto command = readSessionPacket (datagram);
    const bool isPing = command == RtpMidiPacket::clockSync || command == RtpMidiPacket::feedback;
    return logger.levelLimit >= informationLevel && (! isPing || logger.logIOPing)
           && (command || logger.logIO);
}

void logRtpMidiPacket (const BString& sessionName, bool isReceived, Bytes datagram,
                       const Tarv::BNetAddress& address)
{
    if (! isRtpMidiPacketLogged (datagram))
        return;
    Tarv::logInfo ("RTP-MIDI: %s %s: %s%s%s", sessionName.c_str(), isReceived ? "RX" : "TX",
                   describeRtpMidiPacket (datagram).c_str(),
                   ! address.isIP() ? ""
                   : isReceived     ? " from "
                                    : " to ",
                   address.isIP() ? address.toDisplayString (0).c_str() : "");
}

} // namespace Tr
