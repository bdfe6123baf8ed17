#pragma once

#include "foundation/BString.h"

#include <array>
#include <cstdint>
#include <vector>

namespace Tarv
{

// AES with 128, 192 or 256 bits in CBC mode. Takes input in pieces of any length and gives whole blocks.
class AESCipher
{
public:
    // 16, 24 or 32 bytes; with any other length there is no key.
    void setKey (const uint8_t* key, int length);
    void setIV (const uint8_t* iv);

    // Returns the number of bytes written to `out`, never more than fit, or -1 without key or IV.
    // Bytes that make no whole block wait for the next call; `final` fills them up with zeros.
    int update (bool encrypt, const uint8_t* data, int length, uint8_t* out, int outCapacity, bool final);

    // Ready for the next text with the same key and IV.
    void restart();

    // A text as the settings keep it, and back. Both leave the cipher restarted.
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
