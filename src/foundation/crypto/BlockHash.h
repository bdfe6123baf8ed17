#pragma once

#include "foundation/crypto/BHashBase.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace Tarv
{

// The common part of SHA-1 and SHA-256. The input is split into blocks of 64 bytes. Each block changes a few
// words, which are the digest in the end. The input is padded with 0x80, zeros and its number of bits.
template <size_t wordCount>
class BlockHash : public BHashBase
{
public:
    void reset() override
    {
        words.fill (0);
        BHashBase::reset();
    }

protected:
    using Words = std::array<uint32_t, wordCount>;

    explicit BlockHash (const Words& wordsAtStart) : firstWords (wordsAtStart) {}

    // Updates the words from the block.
    virtual void compress() = 0;

    std::array<uint8_t, 64> block{};
    Words words{};

private:
    bool begin() override
    {
        words = firstWords;
        bits = 0;
        return true;
    }

    bool process (const uint8_t* data, int length) override
    {
        if (data != nullptr && length > 0)
            add (data, static_cast<size_t> (length));
        return true;
    }

    bool finish() override
    {
        const auto total = bits; // without the padding, which changes `bits`
        uint8_t tail[72] = { 0x80 };
        const auto fill = static_cast<size_t> (total / 8 % 64);
        const auto zerosEnd = fill < 56 ? 56 - fill : 120 - fill;
        for (size_t i = 0; i < 8; ++i)
            tail[zerosEnd + i] = static_cast<uint8_t> (total >> (56 - 8 * i));
        add (tail, zerosEnd + 8);
        return true;
    }

    bool getDigest (uint8_t* out, int* length) override
    {
        constexpr int size = wordCount * 4;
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

    void add (const uint8_t* data, size_t length)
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
                compress();
        }
    }

    const Words firstWords;
    uint64_t bits = 0;
};

} // namespace Tarv
