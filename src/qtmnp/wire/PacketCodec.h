#pragma once

#include "foundation/BigEndian.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

// The frame that every message travels in, in sessions and in datagrams: a header of 4 bytes (mark, type,
// length of the payload) and the scrambled payload. The header itself is never scrambled.
namespace qtmnp
{

// Of the directory (UDP) and of the server (TCP), unless the user chose another one.
constexpr int usualPort = 37000;

constexpr size_t headerSize = 4;
constexpr size_t maxPayload = 1020;
constexpr size_t maxPacket = headerSize + maxPayload;

using Bytes = std::span<const uint8_t>;

struct ScrambleKey
{
    std::array<uint8_t, 16> table;
    uint8_t start;
};

// The same in every program that speaks the protocol, so it never changes.
extern const ScrambleKey commonKey;

void scramble (std::span<uint8_t> payload, const ScrambleKey& key = commonKey);
void unscramble (std::span<uint8_t> payload, const ScrambleKey& key = commonKey);

using PacketBuffer = std::array<uint8_t, maxPacket>;

// Builds a packet and returns its size. The payload is given in two parts, of which what doesn't fit is
// cut off.
size_t writePacket (PacketBuffer& out, uint8_t type, Bytes first = {}, Bytes second = {},
                    const ScrambleKey& key = commonKey);

enum class PacketState
{
    incomplete, // More bytes are needed.
    complete,
    wrongMark,
    wrongLength // Above maxPayload.
};

struct Packet
{
    PacketState state = PacketState::incomplete;
    uint8_t type = 0;
    std::span<uint8_t> payload; // Within the bytes that were read. Its full length may be missing yet.
};

// Looks at the packet that the bytes begin with, and unscrambles its payload in place once it is complete.
Packet readPacket (std::span<uint8_t> bytes, const ScrambleKey& key = commonKey);

// All payloads have big-endian numbers.
using Tarv::read16;
using Tarv::read32;
using Tarv::write16;
using Tarv::write32;

} // namespace qtmnp
