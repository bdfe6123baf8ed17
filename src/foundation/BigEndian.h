#pragma once

#include <array>
#include <cstdint>

// Numbers in network byte order: the highest byte comes first.
namespace Tarv
{

constexpr uint16_t read16 (const uint8_t* bytes)
{
    return static_cast<uint16_t> (bytes[0] << 8 | bytes[1]);
}

constexpr uint32_t read32 (const uint8_t* bytes)
{
    return static_cast<uint32_t> (read16 (bytes)) << 16 | read16 (bytes + 2);
}

constexpr void write16 (uint8_t* bytes, uint16_t value)
{
    bytes[0] = static_cast<uint8_t> (value >> 8);
    bytes[1] = static_cast<uint8_t> (value);
}

constexpr void write32 (uint8_t* bytes, uint32_t value)
{
    write16 (bytes, static_cast<uint16_t> (value >> 16));
    write16 (bytes + 2, static_cast<uint16_t> (value));
}

constexpr std::array<uint8_t, 4> toBigEndian (uint32_t value)
{
    std::array<uint8_t, 4> bytes{};
    write32 (bytes.data(), value);
    return bytes;
}

} // namespace Tarv
