#include "foundation/juce/RSAPublicKey.h"

#include "foundation/crypto/BSHA.h"
#include "foundation/crypto/Base64.h"
#include "foundation/crypto/DERKeyReader.h"

#include <algorithm>
#include <iterator>
#include <vector>

namespace Tarv
{

juce::BigInteger bigIntegerFromBytes (const uint8_t* bytes, int length)
{
    std::vector<uint8_t> reversed (bytes, bytes + std::max (length, 0));
    std::ranges::reverse (reversed);
    juce::BigInteger value;
    value.loadFromMemoryBlock (juce::MemoryBlock (reversed.data(), reversed.size()));
    return value;
}

void bigIntegerToBytes (const juce::BigInteger& value, uint8_t* out, int length)
{
    const int needed = (value.getHighestBit() + 8) / 8;
    const int skipped = std::max (needed - length, 0);
    for (int i = 0; i < length; ++i)
        out[length - 1 - i] = static_cast<uint8_t> (value.getBitRangeAsInt ((i + skipped) * 8, 8));
}

void RSAPublicKey::clear()
{
    keyText.clear();
    key.reset();
}

bool RSAPublicKey::parse()
{
    if (key != nullptr)
        return true;

    std::vector<uint8_t> der ((static_cast<size_t> (keyText.length()) * 3 + 3) / 4);
    const int size = decodeBase64 (keyText, der.data(), static_cast<int> (der.size()));
    DERKeyReader reader;
    if (size <= 0 || ! reader.read ({ der.data(), static_cast<size_t> (size) }))
        return false;

    const auto toNumber = [] (std::span<const uint8_t> bytes)
    { return bigIntegerFromBytes (bytes.data(), static_cast<int> (bytes.size())); };
    Key read{ 0, toNumber (reader.modulus), toNumber (reader.exponent) };
    const int bits = read.modulus.getHighestBit() + 1;
    if (bits < 512)
        return false;

    read.bytes = (bits + 7) / 8;
    key = std::make_unique<const Key> (std::move (read));
    return true;
}

bool RSAPublicKey::verify (const uint8_t* digest, const BString& signature)
{
    if (! parse())
        return false;

    std::vector<uint8_t> bytes ((static_cast<size_t> (signature.length()) * 3 + 3) / 4);
    if (decodeBase64 (signature, bytes.data(), static_cast<int> (bytes.size())) != key->bytes)
        return false;

    auto number = bigIntegerFromBytes (bytes.data(), key->bytes);
    if (number >= key->modulus)
        return false;
    number.exponentModulo (key->exponent, key->modulus);
    std::vector<uint8_t> block (static_cast<size_t> (key->bytes));
    bigIntegerToBytes (number, block.data(), key->bytes);

    const bool swapped = std::exchange (BSHA::swapWords, false);
    uint8_t hash[20];
    int hashSize = sizeof hash;
    BSHA sha;
    sha.update (digest, 20);
    sha.takeDigest (hash, &hashSize);
    BSHA::swapWords = swapped;

    // Only one block is valid. If others were accepted, signatures could be forged.
    static constexpr uint8_t algorithm[] = { 0x30, 0x21, 0x30, 0x09, 0x06, 0x05, 0x2B, 0x0E,
                                             0x03, 0x02, 0x1A, 0x05, 0x00, 0x04, 0x14 };
    std::vector<uint8_t> expected{ 0, 1 };
    expected.resize (block.size() - sizeof hash - sizeof algorithm - 1, 0xFF);
    expected.push_back (0);
    expected.insert (expected.end(), std::begin (algorithm), std::end (algorithm));
    expected.insert (expected.end(), std::begin (hash), std::end (hash));
    return block == expected;
}

} // namespace Tarv
