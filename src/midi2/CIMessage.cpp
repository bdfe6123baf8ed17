#include "midi2/CIMessage.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

BString midiCIMuidText (int muid)
{
    return muid == broadcastMUID ? BString ("broadcast MUID") : BString::format ("0x%07X (%d)", muid, muid);
}

BString midiCICategoryText (uint8_t category)
{
    BString text;
    for (const auto& [bit, name] : { std::pair{ CIIdentity::protocol, "Protocol" },
                                     { CIIdentity::profiles, "Profiles" },
                                     { CIIdentity::propertyExchange, "PE" } })
        if ((category & bit) != 0)
            text = text + (text.isEmpty() ? "" : ", ") + name;
    return text.isEmpty() ? BString ("none") : text;
}

BString midiCIIdentityText (const CIIdentity& identity)
{
    std::string bits;
    for (int bit = 7; bit >= 0; --bit)
        bits += (identity.category >> bit & 1) != 0 ? '1' : '0';
    return BString::format (
        "manufacturer=0x%06X family=0x%04X model=0x%04X version=0x%08X cats=b%s (%s) receiveSize=%d",
        identity.manufacturer, identity.family, identity.model, identity.version, bits.c_str(),
        midiCICategoryText (identity.category).c_str(), identity.maxSysExSize);
}

// --- Writing --------------------------------------------------------------------------------------------

CIWriter::CIWriter (CIKind kind, int version, int source, int destination, uint8_t deviceId) :
    message{ 0xF0, 0x7E, deviceId, 0x0D, static_cast<uint8_t> (kind), static_cast<uint8_t> (version) }
{
    number (static_cast<uint32_t> (source), 4);
    number (static_cast<uint32_t> (destination), 4);
}

CIWriter& CIWriter::number (uint32_t value, int byteCount)
{
    for (int i = 0; i < byteCount; ++i, value >>= 7)
        message.push_back (value & 0x7F);
    return *this;
}

CIWriter& CIWriter::data (std::span<const uint8_t> bytes)
{
    std::transform (bytes.begin(), bytes.end(), std::back_inserter (message),
                    [] (uint8_t byte) { return byte & 0x7F; });
    return *this;
}

static void addBytes (std::vector<uint8_t>& out, uint32_t value, int byteCount, bool lowestFirst)
{
    for (int i = 0; i < byteCount; ++i)
        out.push_back (value >> 8 * (lowestFirst ? i : byteCount - 1 - i) & 0x7F);
}

CIWriter& CIWriter::identity (const CIIdentity& identity)
{
    addBytes (message, identity.manufacturer, 3, false);
    addBytes (message, identity.family, 2, true);
    addBytes (message, identity.model, 2, true);
    addBytes (message, identity.version, 4, true);
    message.push_back (identity.category & 0x7F);
    return number (static_cast<uint32_t> (identity.maxSysExSize), 4);
}

const std::vector<uint8_t>& CIWriter::end()
{
    message.push_back (0xF7);
    return message;
}

// --- Reading --------------------------------------------------------------------------------------------

bool CIReader::isMidiCI() const
{
    return size > headerSize && message[0] == 0xF0 && message[1] == 0x7E
           && (deviceId() == CIWriter::wholePort || deviceId() <= 0x0F) && message[3] == 0x0D;
}

uint8_t CIReader::byteAt (int place) const
{
    return place < size ? message[static_cast<size_t> (place)] : 0;
}

uint32_t CIReader::numberAt (int place, int byteCount) const
{
    uint32_t value = 0;
    for (int i = byteCount - 1; i >= 0; --i)
        value = value << 7 | (byteAt (place + i) & 0x7F);
    return value;
}

CIReader::Bytes CIReader::dataAt (int place, int length) const
{
    const int begin = std::clamp (place, 0, size);
    return message.subspan (static_cast<size_t> (begin),
                            static_cast<size_t> (std::clamp (length, 0, size - begin)));
}

CIIdentity CIReader::identity() const
{
    const auto read = [this] (int place, int byteCount, bool lowestFirst)
    {
        uint32_t value = 0;
        for (int i = 0; i < byteCount; ++i)
            value |= uint32_t (byteAt (place + i) & 0x7F) << 8 * (lowestFirst ? i : byteCount - 1 - i);
        return value;
    };
    return { read (14, 3, false),
             static_cast<uint16_t> (read (17, 2, true)),
             static_cast<uint16_t> (read (19, 2, true)),
             read (21, 4, true),
             byteAt (25),
             static_cast<int> (numberAt (26, 4)) };
}

// --- MIDI 1.0 -------------------------------------------------------------------------------------------

bool isIdentityRequest (std::span<const uint8_t> message)
{
    return message.size() >= 6 && message[0] == 0xF0 && (message[1] == 0x7E || message[1] == 0x7F)
           && message[3] == 0x06 && message[4] == 0x01 && message.back() == 0xF7;
}

std::vector<uint8_t> writeIdentityReply (uint8_t deviceId, const CIIdentity& identity)
{
    std::vector<uint8_t> reply{ 0xF0, 0x7E, deviceId, 0x06, 0x02 };
    const bool hasShortId = identity.manufacturer >> 16 != 0;
    addBytes (reply, hasShortId ? identity.manufacturer >> 16 : identity.manufacturer, hasShortId ? 1 : 3,
              false);
    addBytes (reply, identity.family, 2, true);
    addBytes (reply, identity.model, 2, true);
    addBytes (reply, identity.version, 4, true);
    reply.push_back (0xF7);
    return reply;
}

} // namespace Tr
