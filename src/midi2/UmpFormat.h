#pragma once

#include <cstdint>

// Universal MIDI Packets: 1 to 4 words of 32 bits, here always as bytes in network order. The high nibble of
// the first byte is the message type, the low one the group.
namespace Tr
{

constexpr int maxUmpPacketSize = 16;

// Both read the first byte only.
int umpPacketSize (const uint8_t* packet);  // in bytes
int umpPacketWords (const uint8_t* packet); // in words

// Scales a value up to more bits. 0, the centre and the highest value stay 0, the centre and the highest
// value. To scale down again, take the top bits.
constexpr uint32_t scaleUp (uint32_t value, int fromBits, int toBits)
{
    const int shift = toBits - fromBits;
    const uint32_t centre = 1u << (fromBits - 1);
    uint32_t result = value << shift;
    if (value <= centre)
        return result;

    // The bits below the highest one are repeated until the rest is full.
    const int repeatedBits = fromBits - 1;
    const uint32_t repeated = value & (centre - 1);
    for (int place = shift - repeatedBits; place > -repeatedBits; place -= repeatedBits)
        result |= place >= 0 ? repeated << place : repeated >> -place;
    return result;
}

} // namespace Tr
