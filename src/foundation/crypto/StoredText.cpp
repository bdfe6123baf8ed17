#include "foundation/crypto/StoredText.h"

#include "foundation/crypto/AESCipher.h"

namespace Tarv
{

namespace
{

template <size_t size>
std::array<uint8_t, size> fold (const BString& text)
{
    std::array<uint8_t, size> folded{};
    const char* const bytes = text.c_str();
    for (size_t i = 0; bytes[i] != 0; ++i)
        folded[i % size] ^= static_cast<uint8_t> (bytes[i]);
    return folded;
}

AESCipher makeCipher (const BString& ivText, const BString& keyText)
{
    AESCipher cipher;
    cipher.setIV (fold<16> (ivText).data());
    if (keyText.length() >= 1 && keyText.length() <= 255)
        cipher.setKey (fold<32> (keyText).data(), 32);
    return cipher;
}

} // namespace

BString encryptString (const BString& text, const BString& ivText, const BString& keyText)
{
    return makeCipher (ivText, keyText).encryptToBase64 (text);
}

BString decryptString (const BString& stored, const BString& ivText, const BString& keyText)
{
    return makeCipher (ivText, keyText).decryptFromBase64 (stored);
}

} // namespace Tarv
