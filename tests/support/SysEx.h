#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace support
{

// Returns a message in which each byte differs from its neighbours. Messages with different seeds differ too.
// So a test notices lost, swapped and mixed bytes.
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
