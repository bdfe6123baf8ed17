#include "transports/netmidi2/M2NetPacket.h"

#include "foundation/Utf8.h"

#include <algorithm>

namespace Tr
{

using Tarv::BString;

namespace
{

constexpr uint8_t signature[] = { 'M', 'I', 'D', 'I' };
constexpr int longestName = 98, longestId = 42;
constexpr size_t maxWords = 255;

size_t toWords (size_t bytes)
{
    return (bytes + 3) / 4;
}

std::span<const uint8_t> bytesOf (const BString& text)
{
    return { reinterpret_cast<const uint8_t*> (text.c_str()), static_cast<size_t> (text.length()) };
}

uint16_t toData (size_t data1, uint8_t data2)
{
    return static_cast<uint16_t> (data1 << 8 | data2);
}

} // namespace

//--- Reading

uint16_t M2NetPacketR::getNumber16 (size_t offset) const
{
    const auto from = payload();
    return offset + 2 > from.size() ? uint16_t{ 0 } : Tarv::read16 (&from[offset]);
}

uint32_t M2NetPacketR::getNumber32 (size_t offset) const
{
    const auto from = payload();
    return offset + 4 > from.size() ? 0 : Tarv::read32 (&from[offset]);
}

BString M2NetPacketR::getString (int offset, int maximum) const
{
    const auto size = static_cast<int> (payload().size());
    if (offset >= size)
        return {};
    const auto text = payload().subspan (
        static_cast<size_t> (offset),
        static_cast<size_t> (maximum < 0 ? size - offset : std::min (maximum, size - offset)));
    return Tarv::cleanUtf8 (text.data(), static_cast<int> (text.size()));
}

M2NetCommands::M2NetCommands (std::span<const uint8_t> datagram) :
    hasSignature (datagram.size() >= 4
                  && std::equal (std::begin (signature), std::end (signature), datagram.begin())),
    commands (hasSignature ? datagram.subspan (4) : std::span<const uint8_t>())
{
}

std::span<const uint8_t> M2Net::cutAfter (int maxCommands, std::span<const uint8_t> datagram)
{
    auto length = std::size (signature);
    for (const auto& command : M2NetCommands (datagram))
    {
        length += 4 + command.payload().size();
        if (--maxCommands <= 0)
            return datagram.first (length);
    }
    return datagram;
}

//--- Writing

M2NetPacketW::Result M2NetPacketW::addCommand (uint8_t code, uint16_t data, std::span<const uint8_t> payload,
                                               std::initializer_list<BString> strings)
{
    if (length == 0)
    {
        std::copy (std::begin (signature), std::end (signature), bytes.begin());
        length = 4;
    }

    auto words = toWords (payload.size());
    for (const auto& text : strings)
        words += toWords (bytesOf (text).size());
    if (words > maxWords || 8 + 4 * words > maxSize)
        return error;
    if (length + 4 + 4 * words > maxSize)
        return noRoomHere;

    auto* out = bytes.data() + length;
    length += 4 + 4 * words;
    *out++ = code;
    *out++ = static_cast<uint8_t> (words);
    Tarv::write16 (out, data);
    out += 2;
    const auto put = [&] (std::span<const uint8_t> part)
    {
        out = std::copy (part.begin(), part.end(), out);
        out = std::fill_n (out, 4 * toWords (part.size()) - part.size(), uint8_t{ 0 });
    };
    put (payload);
    for (const auto& text : strings)
        put (bytesOf (text));
    return added;
}

bool M2NetPacketW::addWhole (std::span<const uint8_t> command)
{
    return addCommand (command[0], Tarv::read16 (&command[2]), command.subspan (4)) == added;
}

BString M2Net::cutEndpointName (const BString& name)
{
    return Tarv::cutUtf8 (name, longestName);
}

M2NetPacketW& M2NetPacketW::initInvitation (uint8_t code, uint8_t capabilities, const BString& endpointName,
                                            const BString& productInstanceId)
{
    const auto name = M2Net::cutEndpointName (endpointName);
    length = 0;
    addCommand (code, toData (toWords (bytesOf (name).size()), capabilities), {},
                { name, Tarv::cutUtf8 (productInstanceId, longestId) });
    return *this;
}

M2NetPacketW& M2NetPacketW::initInvitationReplyAuth (uint8_t code, uint8_t failure,
                                                     std::span<const uint8_t, M2Net::nonceSize> nonce,
                                                     const BString& endpointName,
                                                     const BString& productInstanceId)
{
    const auto name = M2Net::cutEndpointName (endpointName);
    length = 0;
    addCommand (code, toData (toWords (bytesOf (name).size()), failure), nonce,
                { name, Tarv::cutUtf8 (productInstanceId, longestId) });
    return *this;
}

M2NetPacketW& M2NetPacketW::initPingReply (uint32_t pingId)
{
    length = 0;
    addCommand (M2Net::pingReply, 0, Tarv::toBigEndian (pingId));
    return *this;
}

M2NetPacketW& M2NetPacketW::initNak (uint8_t reason, const M2NetPacketR& refused, const BString& text)
{
    const std::array<uint8_t, 4> start{ refused.code(), static_cast<uint8_t> (refused.payload().size() / 4),
                                        refused.data1(), refused.data2() };
    length = 0;
    addCommand (M2Net::nak, toData (reason, 0), start, { text });
    return *this;
}

} // namespace Tr
