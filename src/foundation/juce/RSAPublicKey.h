#pragma once

#include "foundation/BString.h"

#include <cstdint>
#include <juce_core/juce_core.h>
#include <memory>

namespace Tarv
{

juce::BigInteger bigIntegerFromBytes (const uint8_t* bytes, int length);

// Big-endian, filled up with zeros in front. Of a larger value only the first `length` bytes are written.
void bigIntegerToBytes (const juce::BigInteger& value, uint8_t* out, int length);

// Checks RSA signatures (PKCS#1 v1.5 with SHA-1) against a public key given as PEM text or base64 DER,
// in either of the two common forms.
class RSAPublicKey
{
public:
    BString keyText;

    // Forgets the key and its text. Call it before another text is set.
    void clear();

    // False without a readable key of at least 512 bits.
    bool parse();

    // True when the signature (base64) was made with the private key over the SHA-1 of the 20 digest bytes.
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
