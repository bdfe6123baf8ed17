#pragma once

#include <array>
#include <cstdint>
#include <cstring>

namespace Tarv
{

// What SHA-1 and SHA-256 share: input is gathered into blocks of 64 bytes, and the end is padded with
// 0x80, zeros and the number of bits.
class HashBlocks
{
public:
    using Block = std::array<uint8_t, 64>;

    void clear()
    {
        block.fill (0);
        bits = 0;
    }

    template <typename Compress>
    void add (const uint8_t* data, size_t length, Compress&& compress)
    {
        while (length > 0)
        {
            const auto fill = static_cast<size_t> (bits / 8 % 64);
            const auto piece = length < 64 - fill ? length : 64 - fill;
            std::memcpy (block.data() + fill, data, piece);
            bits += piece * 8;
            data += piece;
            length -= piece;
            if (fill + piece == 64)
                compress (block);
        }
    }

    template <typename Compress>
    void pad (Compress&& compress)
    {
        const auto total = bits; // The padding counts too, once it is added.
        uint8_t tail[72] = { 0x80 };
        const auto fill = static_cast<size_t> (total / 8 % 64);
        const auto zerosEnd = fill < 56 ? 56 - fill : 120 - fill;
        for (size_t i = 0; i < 8; ++i)
            tail[zerosEnd + i] = static_cast<uint8_t> (total >> (56 - 8 * i));
        add (tail, zerosEnd + 8, compress);
    }

private:
    Block block{};
    uint64_t bits = 0;
};

inline uint32_t readWord (const uint8_t* bytes)
{
    return uint32_t{ bytes[0] } << 24 | uint32_t{ bytes[1] } << 16 | uint32_t{ bytes[2] } << 8 | bytes[3];
}

// Writes the state words of a digest in big-endian order, when there is room.
template <size_t count>
bool writeDigest (const std::array<uint32_t, count>& words, uint8_t* out, int* length)
{
    constexpr int size = count * 4;
    if (out == nullptr || *length < size)
    {
        *length = 0;
        return false;
    }
    for (size_t i = 0; i < size; ++i)
        out[i] = static_cast<uint8_t> (words[i / 4] >> (24 - 8 * (i % 4)));
    *length = size;
    return true;
}

} // namespace Tarv
