#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace Tr
{

// Bytes as hexadecimal text without spaces, and back.
inline std::string toHex (const uint8_t* bytes, int length)
{
    static constexpr auto digits = "0123456789ABCDEF";
    std::string text;
    for (int i = 0; i < length; ++i)
        (text += digits[bytes[i] >> 4]) += digits[bytes[i] & 15];
    return text;
}

inline std::vector<uint8_t> fromHex (const std::string& text)
{
    std::vector<uint8_t> bytes;
    for (size_t i = 0; i + 1 < text.size(); i += 2)
        bytes.push_back (static_cast<uint8_t> (std::stoi (text.substr (i, 2), nullptr, 16)));
    return bytes;
}

} // namespace Tr
