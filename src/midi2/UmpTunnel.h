#pragma once

#include <array>
#include <cstdint>
#include <span>

// A Universal MIDI Packet on its way through a port that knows MIDI 1.0 only: a SysEx message of the maker's
// ID for own use. Each word takes five bytes, its highest bits first. The first of these also has the number
// of words.
namespace Tr::umpTunnel
{

constexpr int maxLength = 3 + 4 * 5;

// Returns the length of the message.
int pack (const uint8_t* packet, std::array<uint8_t, maxLength>& message);

// Whether a message is one, from F0 to F7, and holds exactly one packet.
bool isTunnel (std::span<const uint8_t> message);

// Only for such a message.
void unpack (std::span<const uint8_t> message, std::array<uint8_t, 16>& packet);

} // namespace Tr::umpTunnel
