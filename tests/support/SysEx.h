#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace support
{

// Each byte differs from its neighbours, and messages of other seeds from each other: what is lost, swapped
// or mixed is seen.
inline std::vector<uint8_t> makeSysEx (size_t length, uint8_t seed = 0)
{
    std::vector<uint8_t> message (length);
    for (size_t i = 0; i < length; ++i)
        message[i] = static_cast<uint8_t> ((i * 7 + i / 128 + seed) & 0x7F);
    message.front() = 0xF0;
    message.back() = 0xF7;
    return message;
}

} // namespace support
