#include "midi2/UmpTunnel.h"

#include "midi2/UmpFormat.h"

namespace Tr::umpTunnel
{

constexpr uint8_t ownUse = 0x7D;

int pack (const uint8_t* packet, std::array<uint8_t, maxLength>& message)
{
    const int words = umpPacketWords (packet);
    auto* out = message.data();
    *out++ = 0xF0;
    *out++ = ownUse;
    for (int word = 0; word < words; ++word, packet += 4)
    {
        auto& high = *out++;
        high = static_cast<uint8_t> (word == 0 ? (words - 1) << 4 : 0);
        for (int i = 0; i < 4; ++i)
        {
            high |= static_cast<uint8_t> (packet[i] >> 7 << (3 - i));
            *out++ = packet[i] & 0x7F;
        }
    }
    *out++ = 0xF7;
    return static_cast<int> (out - message.data());
}

bool isTunnel (std::span<const uint8_t> message)
{
    if (message.size() < 8 || message[0] != 0xF0 || message[1] != ownUse || message.back() != 0xF7)
        return false;
    const int words = (message[2] >> 4) + 1;
    if (words > 4 || message.size() != static_cast<size_t> (3 + words * 5))
        return false;
    const auto first = static_cast<uint8_t> ((message[2] >> 3 & 1) << 7 | (message[3] & 0x7F));
    return umpPacketWords (&first) == words;
}

void unpack (std::span<const uint8_t> message, std::array<uint8_t, 16>& packet)
{
    packet = {};
    auto* out = packet.data();
    for (size_t place = 2; place + 5 < message.size(); place += 5)
        for (size_t i = 0; i < 4; ++i)
            *out++ =
                static_cast<uint8_t> ((message[place] >> (3 - i) & 1) << 7 | (message[place + 1 + i] & 0x7F));
}

} // namespace Tr::umpTunnel
