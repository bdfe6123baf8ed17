#include "qtmnp/wire/PacketCodec.h"

#include <algorithm>

namespace qtmnp
{

namespace
{
constexpr uint8_t mark = 0x37;
}

const ScrambleKey commonKey{
    { 0x8E, 0x85, 0x92, 0xA0, 0x1F, 0xCC, 0xF4, 0x11, 0x68, 0x2C, 0x97, 0x43, 0x60, 0xD2, 0x5B, 0x3D }, 0x47
};

// Each byte is combined with the previous plain byte, and with a table entry that depends on its position.
void scramble (std::span<uint8_t> payload, const ScrambleKey& key)
{
    uint8_t previous = key.start;
    for (size_t i = 0; i < payload.size(); ++i)
    {
        const auto plain = payload[i];
        payload[i] = plain ^ static_cast<uint8_t> (previous + key.table[i % key.table.size()]);
        previous = plain;
    }
}

void unscramble (std::span<uint8_t> payload, const ScrambleKey& key)
{
    uint8_t previous = key.start;
    for (size_t i = 0; i < payload.size(); ++i)
        previous = payload[i] ^= static_cast<uint8_t> (previous + key.table[i % key.table.size()]);
}

size_t writePacket (PacketBuffer& out, uint8_t type, Bytes first, Bytes second, const ScrambleKey& key)
{
    first = first.first (std::min (first.size(), maxPayload));
    second = second.first (std::min (second.size(), maxPayload - first.size()));
    const auto length = first.size() + second.size();

    out[0] = mark;
    out[1] = type;
    write16 (&out[2], static_cast<uint16_t> (length));
    std::copy (second.begin(), second.end(), std::copy (first.begin(), first.end(), &out[headerSize]));
    scramble ({ &out[headerSize], length }, key);
    return headerSize + length;
}

Packet readPacket (std::span<uint8_t> bytes, const ScrambleKey& key)
{
    if (! bytes.empty() && bytes[0] != mark)
        return { PacketState::wrongMark, 0, {} };
    if (bytes.size() < headerSize)
        return {};

    const size_t length = read16 (&bytes[2]);
    if (length > maxPayload)
        return { PacketState::wrongLength, bytes[1], {} };
    if (bytes.size() < headerSize + length)
        return {};

    const auto payload = bytes.subspan (headerSize, length);
    unscramble (payload, key);
    return { PacketState::complete, bytes[1], payload };
}

} // namespace qtmnp
