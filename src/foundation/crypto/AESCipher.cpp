#include "foundation/crypto/AESCipher.h"

#include "foundation/crypto/Base64.h"

#include <algorithm>
#include <cstring>

namespace Tarv
{

namespace
{

constexpr uint8_t timesTwo (uint8_t x)
{
    return static_cast<uint8_t> (x << 1 ^ (x & 0x80 ? 0x1B : 0));
}

constexpr uint8_t multiply (uint8_t x, uint8_t y)
{
    uint8_t product = 0;
    for (; y != 0; y >>= 1, x = timesTwo (x))
        if (y & 1)
            product ^= x;
    return product;
}

struct Tables
{
    std::array<uint8_t, 256> substitute{};
    std::array<uint8_t, 256> restore{};
};

// The substitution box: the inverse in the field, followed by a fixed mix of its bits. The powers of 3 are
// all elements except 0. The powers of 0xF6, the inverse of 3, are their inverses in the same order.
constexpr Tables makeTables()
{
    Tables tables;
    uint8_t element = 1, inverse = 1;
    do
    {
        uint8_t mixed = 0x63;
        for (int turn = 0; turn < 5; ++turn)
            mixed ^= static_cast<uint8_t> (inverse << turn | inverse >> (8 - turn));
        tables.substitute[element] = mixed;
        element = multiply (element, 3);
        inverse = multiply (inverse, 0xF6);
    } while (element != 1);
    tables.substitute[0] = 0x63;

    for (int i = 0; i < 256; ++i)
        tables.restore[tables.substitute[static_cast<size_t> (i)]] = static_cast<uint8_t> (i);
    return tables;
}

constexpr Tables tables = makeTables();

template <typename Block>
void mix (Block& block, const Block& other)
{
    for (size_t i = 0; i < block.size(); ++i)
        block[i] ^= other[i];
}

// Rotates row r of the block (bytes r, r + 4, ...) by r places, forwards or back.
template <typename Block>
void shiftRows (Block& block, size_t direction)
{
    const Block old = block;
    for (size_t i = 0; i < 16; ++i)
        block[i] = old[(i + i % 4 * 4 * direction) % 16];
}

template <typename Block>
void mixColumns (Block& block, std::array<uint8_t, 4> factors)
{
    const Block old = block;
    for (size_t i = 0; i < 16; ++i)
    {
        block[i] = 0;
        for (size_t k = 0; k < 4; ++k)
            block[i] ^= multiply (old[i / 4 * 4 + k], factors[(k + 4 - i % 4) % 4]);
    }
}

} // namespace

void AESCipher::setKey (const uint8_t* key, int length)
{
    rounds = 0;
    if (length != 16 && length != 24 && length != 32)
        return;

    const auto keyWords = static_cast<size_t> (length) / 4;
    const auto newRounds = static_cast<int> (keyWords) + 6;
    auto* const bytes = roundKeys.front().data();
    std::memcpy (bytes, key, static_cast<size_t> (length));

    uint8_t constant = 1;
    for (size_t word = keyWords; word < static_cast<size_t> (newRounds + 1) * 4; ++word)
    {
        uint8_t next[4];
        std::memcpy (next, bytes + word * 4 - 4, 4);
        if (word % keyWords == 0)
            std::rotate (next, next + 1, next + 4);
        if (word % keyWords == 0 || (keyWords == 8 && word % 8 == 4))
            for (auto& byte : next)
                byte = tables.substitute[byte];
        if (word % keyWords == 0)
        {
            next[0] ^= constant;
            constant = timesTwo (constant);
        }
        for (size_t i = 0; i < 4; ++i)
            bytes[word * 4 + i] = bytes[(word - keyWords) * 4 + i] ^ next[i];
    }
    rounds = newRounds;
}

void AESCipher::setIV (const uint8_t* iv)
{
    std::copy_n (iv, savedIV.size(), savedIV.begin());
    currentIV = savedIV;
    ivSet = true;
}

void AESCipher::restart()
{
    currentIV = savedIV;
    pending.clear();
}

int AESCipher::update (bool encrypt, const uint8_t* data, int length, uint8_t* out, int outCapacity,
                       bool final)
{
    if (rounds == 0 || ! ivSet)
        return -1;

    if (data != nullptr && length > 0)
        pending.insert (pending.end(), data, data + length);
    if (final)
        pending.resize ((pending.size() + 15) / 16 * 16);

    const auto room = static_cast<size_t> (std::max (outCapacity, 0));
    const auto count = std::min (pending.size(), room) / 16 * 16;
    for (size_t at = 0; at < count; at += 16)
    {
        Block block;
        std::copy_n (pending.begin() + static_cast<std::ptrdiff_t> (at), 16, block.begin());
        if (encrypt)
        {
            mix (block, currentIV);
            encryptBlock (block);
            currentIV = block;
        }
        else
        {
            const Block next = block;
            decryptBlock (block);
            mix (block, currentIV);
            currentIV = next;
        }
        std::copy (block.begin(), block.end(), out + at);
    }

    if (final)
        pending.clear();
    else
        pending.erase (pending.begin(), pending.begin() + static_cast<std::ptrdiff_t> (count));
    return static_cast<int> (count);
}

void AESCipher::encryptBlock (Block& block) const
{
    mix (block, roundKeys[0]);
    for (int round = 1; round <= rounds; ++round)
    {
        for (auto& byte : block)
            byte = tables.substitute[byte];
        shiftRows (block, 1);
        if (round < rounds)
            mixColumns (block, { 2, 3, 1, 1 });
        mix (block, roundKeys[static_cast<size_t> (round)]);
    }
}

void AESCipher::decryptBlock (Block& block) const
{
    for (int round = rounds; round >= 1; --round)
    {
        mix (block, roundKeys[static_cast<size_t> (round)]);
        if (round < rounds)
            mixColumns (block, { 14, 11, 13, 9 });
        shiftRows (block, 3);
        for (auto& byte : block)
            byte = tables.restore[byte];
    }
    mix (block, roundKeys[0]);
}

BString AESCipher::encryptToBase64 (const BString& text)
{
    const int length = text.length();
    if (length == 0)
        return {};

    // The NUL at the end is encrypted too, because it marks the end of the text.
    std::vector<uint8_t> out (static_cast<size_t> (length) + 17);
    const int written = update (true, reinterpret_cast<const uint8_t*> (text.c_str()), length + 1, out.data(),
                                static_cast<int> (out.size()), true);
    restart();
    return encodeBase64 (out.data(), written);
}

BString AESCipher::decryptFromBase64 (const BString& stored)
{
    if (stored.length() == 0)
        return {};

    std::vector<uint8_t> bytes ((static_cast<size_t> (stored.length()) * 3 + 3) / 4);
    const int count = decodeBase64 (stored, bytes.data(), static_cast<int> (bytes.size()));
    std::vector<char> text (bytes.size() + 1);
    update (false, bytes.data(), count, reinterpret_cast<uint8_t*> (text.data()),
            static_cast<int> (bytes.size()), false);
    restart();
    return BString (text.data());
}

} // namespace Tarv
