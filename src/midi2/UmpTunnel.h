#pragma once

#include <array>
#include <cstdint>
#include <span>

// Carries a Universal MIDI Packet through a port that supports only MIDI 1.0, in a SysEx message with the
// manufacturer ID 7D. Each word of the packet takes five bytes: one with the highest bits of the word's four
// bytes, then the other 7 bits of each. The very first of these bytes also contains the number of words.
namespace Tr::umpTunnel
{

constexpr int maxLength = 3 + 4 * 5;

// Returns the length of the message.
int pack (const uint8_t* packet, std::array<uint8_t, maxLength>& message);

// Whether the message is a whole tunnel message, from F0 to F7, with exactly one packet.
bool isTunnel (std::span<const uint8_t> message);

// Call this only if isTunnel returns true.
void unpack (std::span<const uint8_t> message, std::array<uint8_t, 16>& packet);

} // namespace Tr::umpTunnel
