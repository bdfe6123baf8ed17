#include "foundation/crypto/BSHA.h"

#include "foundation/BigEndian.h"

#include <bit>

namespace Tarv
{

thread_local bool BSHA::swapWords = false;

BSHA::BSHA() : BlockHash ({ 0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0 }) {}

void BSHA::compress()
{
    std::array<uint32_t, 80> w;
    for (size_t i = 0; i < 16; ++i)
    {
        w[i] = read32 (&block[i * 4]);
        if (swapWords)
            w[i] = w[i] >> 24 | (w[i] >> 8 & 0xFF00) | (w[i] << 8 & 0xFF0000) | w[i] << 24;
    }
    for (size_t i = 16; i < 80; ++i)
        w[i] = std::rotl (w[i - 3] ^ w[i - 8] ^ w[i - 14] ^ w[i - 16], 1);

    auto [a, b, c, d, e] = words;
    for (size_t i = 0; i < 80; ++i)
    {
        const uint32_t mixed = i < 20   ? ((b & c) | (~b & d)) + 0x5A827999
                               : i < 40 ? (b ^ c ^ d) + 0x6ED9EBA1
                               : i < 60 ? ((b & c) | (b & d) | (c & d)) + 0x8F1BBCDC
                                        : (b ^ c ^ d) + 0xCA62C1D6;
        const uint32_t next = std::rotl (a, 5) + mixed + e + w[i];
        e = d;
        d = c;
        c = std::rotl (b, 30);
        b = a;
        a = next;
    }
    words[0] += a;
    words[1] += b;
    words[2] += c;
    words[3] += d;
    words[4] += e;
}

} // namespace Tarv
