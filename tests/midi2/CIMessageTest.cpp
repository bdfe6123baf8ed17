#include "midi2/CIMessage.h"

#include "midi2/CIFixture.h"
#include "midi2/UmpFormat.h"
#include "midi2/UmpTunnel.h"

using namespace Tr;

namespace
{

constexpr int a = 0x0123456, b = 0x0ABCDEF;
const CIIdentity identity{ 0x7D0000, 0x0201, 0x0003, 0x07060504, 0x0C, 512 };

std::string hex (const Bytes& bytes)
{
    return toHex (bytes.data(), static_cast<int> (bytes.size()));
}

} // namespace

TEST (CIMessage, messagesHaveTheirForm)
{
    EXPECT_EQ (hex (CIWriter (CIKind::discovery, 1, a, broadcastMUID).identity (identity).end()),
               "F07E7F0D7001566848007F7F7F7F7D000001020300040506070C00040000F7");
    EXPECT_EQ (hex (CIWriter (CIKind::invalidateMUID, 1, a, broadcastMUID).number (a, 4).end()),
               "F07E7F0D7E01566848007F7F7F7F56684800F7");
    EXPECT_EQ (hex (CIWriter (CIKind::nak, 1, b, a).end()), "F07E7F0D7F016F1B2F0556684800F7");
    EXPECT_EQ (hex (writeIdentityReply (0x7F, identity)), "F07E7F06027D0102030004050607F7");
    auto longId = identity;
    longId.manufacturer = 0x000102;
    EXPECT_EQ (hex (writeIdentityReply (3, longId)), "F07E0306020001020102030004050607F7");

    const auto bytes = fromHex ("F07E7F0D7001566848007F7F7F7F7D000001020300040506070C00040000F7");
    const CIReader reader (bytes);
    EXPECT_TRUE (reader.isMidiCI());
    EXPECT_EQ (reader.source(), a);
    EXPECT_EQ (reader.destination(), broadcastMUID);
    EXPECT_EQ (reader.identity(), identity);

    // If the message is cut anywhere, what is behind its end reads as 0.
    for (size_t size = 0; size < bytes.size(); ++size)
    {
        const Bytes cut (bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t> (size));
        const CIReader part (cut);
        EXPECT_EQ (part.isMidiCI(), size > 14);
        EXPECT_EQ (part.numberAt (26, 4), size > 27 ? 512u : 0u);
        EXPECT_LE (part.dataAt (20, 100).size(), size);
    }
}

TEST (CIMessage, textsForTheLog)
{
    EXPECT_EQ (midiCIMuidText (broadcastMUID), "broadcast MUID");
    EXPECT_EQ (midiCIMuidText (0x123), "0x0000123 (291)");
    for (const auto& [category, text] : { std::pair{ 0x0C, "Profiles, PE" },
                                          { 0x0E, "Protocol, Profiles, PE" },
                                          { 0, "none" },
                                          { 1, "none" } })
        EXPECT_EQ (midiCICategoryText (static_cast<uint8_t> (category)), text);
    EXPECT_EQ (midiCIIdentityText (identity),
               "manufacturer=0x7D0000 family=0x0201 model=0x0003 version=0x07060504 "
               "cats=b00001100 (Profiles, PE) receiveSize=512");
}

TEST (UmpTunnel, carriesPacketsOfAnySize)
{
    for (const auto* text :
         { "10F80000", "40903C00C9240000", "B0FFFFFF8000000180000002", "F0123456FFFFFFFF0000000089ABCDEF" })
    {
        const auto packet = fromHex (text);
        std::array<uint8_t, umpTunnel::maxLength> message;
        const int length = umpTunnel::pack (packet.data(), message);
        const std::span<const uint8_t> bytes (message.data(), static_cast<size_t> (length));
        EXPECT_TRUE (
            std::all_of (bytes.begin() + 1, bytes.end() - 1, [] (uint8_t byte) { return byte < 0x80; }));
        ASSERT_TRUE (umpTunnel::isTunnel (bytes));
        std::array<uint8_t, 16> back;
        umpTunnel::unpack (bytes, back);
        EXPECT_EQ (toHex (back.data(), umpPacketSize (packet.data())), text);
    }
    std::array<uint8_t, umpTunnel::maxLength> note;
    EXPECT_EQ (toHex (note.data(), umpTunnel::pack (fromHex ("40903C00C9240000").data(), note)),
               "F07D1440103C000849240000F7");

    for (const auto* other : { "F07D1440103C000C49240000", "F07D0440103C000C49240000F7", "F07D0040103C00F7",
                               "F07D00F7", "F0007D1440103C0C49240000F7", "F0431440103C000C49240000F7",
                               "F07D7440103C000C49240000000000000000000000000000000000000000F7" })
        EXPECT_FALSE (umpTunnel::isTunnel (fromHex (other))) << other;
}
