#include "midi2/UmpFormat.h"

namespace Tr
{

int umpPacketWords (const uint8_t* packet)
{
    static constexpr int words[] = { 1, 1, 1, 2, 2, 4, 1, 1, 2, 2, 2, 3, 3, 4, 4, 4 };
    return words[packet[0] >> 4];
}

int umpPacketSize (const uint8_t* packet)
{
    return umpPacketWords (packet) * 4;
}

} // namespace Tr
