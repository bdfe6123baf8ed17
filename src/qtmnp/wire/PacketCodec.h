#pragma once

#include "foundation/BigEndian.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

// The format of all packets, in sessions and in datagrams: a header of 4 bytes (mark, type, length of the
// payload), and the scrambled payload. The header isn't scrambled.
namespace qtmnp
{

constexpr size_t headerSize = 4;
constexpr size_t maxPayload = 1020;
constexpr size_t maxPacket = headerSize + maxPayload;

using Bytes = std::span<const uint8_t>;

struct ScrambleKey
{
    std::array<uint8_t, 16> table;
    uint8_t start;
};

// The same in every program that speaks the protocol, so it must never change.
extern const ScrambleKey commonKey;

void scramble (std::span<uint8_t> payload, const ScrambleKey& key = commonKey);
void unscramble (std::span<uint8_t> payload, const ScrambleKey& key = commonKey);

using PacketBuffer = std::array<uint8_t, maxPacket>;

// Builds a packet and returns its size. The payload is given in two parts. What doesn't fit is cut off.
size_t writePacket (PacketBuffer& out, uint8_t type, Bytes first = {}, Bytes second = {},
                    const ScrambleKey& key = commonKey);

enum class PacketState
{
    incomplete, // more bytes are needed
    complete,
    wrongMark,
    wrongLength // above maxPayload
};

struct Packet
{
    PacketState state = PacketState::incomplete;
    uint8_t type = 0;
    std::span<uint8_t> payload; // within the bytes that were read; empty unless the packet is complete
};

// Reads the packet at the beginning of the bytes. If it is complete, its payload is unscrambled in place.
Packet readPacket (std::span<uint8_t> bytes, const ScrambleKey& key = commonKey);

// All numbers in payloads are big-endian.
using Tarv::read16;
using Tarv::read32;
using Tarv::write16;
using Tarv::write32;

} // namespace qtmnp
