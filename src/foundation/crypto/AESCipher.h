#pragma once

#include "foundation/BString.h"

#include <array>
#include <cstdint>
#include <vector>

namespace Tarv
{

// AES in CBC mode with keys of 128, 192 or 256 bits. Accepts input in pieces of any length, and returns whole
// blocks.
class AESCipher
{
public:
    // `length` must be 16, 24 or 32 bytes. After any other length there is no key.
    void setKey (const uint8_t* key, int length);
    void setIV (const uint8_t* iv);

    // Returns the number of bytes written to `out`, at most `outCapacity`. Returns -1 if there is no key or
    // IV. An incomplete block waits for the next call. If `final` is true, it is filled up with zeros
    // instead.
    int update (bool encrypt, const uint8_t* data, int length, uint8_t* out, int outCapacity, bool final);

    // Call this before the next text with the same key and IV.
    void restart();

    // Convert a text to the form that the settings store, and back. Both restart the cipher.
    BString encryptToBase64 (const BString& text);
    BString decryptFromBase64 (const BString& stored);

private:
    using Block = std::array<uint8_t, 16>;

    void encryptBlock (Block& block) const;
    void decryptBlock (Block& block) const;

    std::array<Block, 15> roundKeys{};
    int rounds = 0; // 0: no key
    bool ivSet = false;
    Block savedIV{};
    Block currentIV{};
    std::vector<uint8_t> pending;
};

} // namespace Tarv
