#pragma once

#include "foundation/BString.h"

#include <cstdint>
#include <juce_core/juce_core.h>
#include <memory>

namespace Tarv
{

juce::BigInteger bigIntegerFromBytes (const uint8_t* bytes, int length);

// Writes the value in big-endian order, with leading zeros. If the value is too large, only its first
// `length` bytes are written.
void bigIntegerToBytes (const juce::BigInteger& value, uint8_t* out, int length);

// Checks RSA signatures (PKCS#1 v1.5 with SHA-1). The public key is PEM text or base64 DER, in either of the
// two common forms.
class RSAPublicKey
{
public:
    BString keyText;

    // Removes the key and its text. Call this before you set another text.
    void clear();

    // Returns false if there is no readable key of at least 512 bits.
    bool parse();

    // Whether `signature` (base64) was made with the private key. The signed hash is the SHA-1 of the 20
    // bytes of `digest`.
    bool verify (const uint8_t* digest, const BString& signature);

private:
    struct Key
    {
        int bytes;
        juce::BigInteger modulus, exponent;
    };

    std::unique_ptr<const Key> key;
};

} // namespace Tarv
