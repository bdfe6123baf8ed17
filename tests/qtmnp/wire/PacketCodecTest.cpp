#include "qtmnp/wire/PacketCodec.h"

#include "qtmnp/RawPeer.h"
#include "qtmnp/wire/MessageTypes.h"
#include "qtmnp/wire/SessionChallenge.h"
#include "qtmnp/wire/SubPortMessages.h"

#include <gmock/gmock.h>
#include <random>

using namespace qtmnp;
using testing::ElementsAre;
using testing::ElementsAreArray;

namespace
{

const ScrambleKey exampleKey{
    { 0x10, 0x11, 0x12, 0x13, 0x14, 0x15, 0x16, 0x17, 0x18, 0x19, 0x1A, 0x1B, 0x1C, 0x1D, 0x1E, 0x1F }, 0x5A
};

ByteVector makePacket (uint8_t type, const ByteVector& payload, const ScrambleKey& key = commonKey)
{
    PacketBuffer out;
    const auto size = writePacket (out, type, payload, {}, key);
    return { out.begin(), out.begin() + static_cast<std::ptrdiff_t> (size) };
}

QTMNP_SubPort_Info makeInfo (const char* name)
{
    return { QTMNP_SubPort_DirectMIDI, 1, 3, name, {} };
}

} // namespace

// Other programs rely on these bytes.
TEST (PacketCodec, WritesWhatPeersRead)
{
    EXPECT_EQ (makePacket (QTMNP_MT_KeepAlive, {}), fromHex ("37 00 00 00"));
    EXPECT_EQ (makePacket (QTMNP_MT_MIDI, fromHex ("90 3C 40"), exampleKey),
               fromHex ("37 30 00 03 FA 9D 0E"));
    EXPECT_EQ (makePacket (QTMNP_MT_MIDI, ByteVector (20), exampleKey),
               fromHex ("37 30 00 14 6A 11 12 13 14 15 16 17 18 19 1A 1B 1C 1D 1E 1F 10 11 12 13"));

    size_t count = 0;
    EXPECT_EQ (makePacket (QTMNP_MT_SubPortList, SubPortListPage::write (2, { makeInfo ("Synth") }, 0, count),
                           exampleKey),
               fromHex ("37 2B 00 16 68 12 13 12 15 15 16 16 1B 1A 1B 18 1F 1D 1E 1F 43 1D E5 F5 E0 7D"));
    EXPECT_EQ (count, 1u);

    EXPECT_EQ ((SubPortListSubscribe{ 2, true }.write()), fromHex ("02 01 01 00"));
    EXPECT_EQ (SubPortListPage::write (2, {}, 0, count), fromHex ("02 01 00 00 00 00 00 00"));
    EXPECT_EQ ((SubPortOpen{ 2, 3, 0, "Synth" }.write()), fromHex ("02 00 00 03 00 00 53 79 6E 74 68 00"));
    EXPECT_EQ ((SubPortOpenReply{ 2, 1, 3, 3, 0, 0, 0 }.write()),
               fromHex ("02 01 00 03 00 03 00 00 00 00 00"));
    EXPECT_EQ ((SubPortClose{ 2, 0, 1, 1 }.write()), fromHex ("02 00 00 00 00 01 01"));
    EXPECT_EQ ((SubPortData{ 2, 5, {} }.writeHeader()), fromHex ("02 00 00 05"));
}

TEST (PacketCodec, ReadsRandomPayloadsInRandomPieces)
{
    std::mt19937 random (1);
    ByteVector waiting;
    for (int round = 0; round < 300; ++round)
    {
        ByteVector payload (round < 2 ? static_cast<size_t> (round) * maxPayload
                                      : random() % (maxPayload + 1));
        for (auto& byte : payload)
            byte = static_cast<uint8_t> (random());
        const auto type = static_cast<uint8_t> (random());

        const auto packet = makePacket (type, payload);
        Packet found;
        for (size_t sent = 0; sent < packet.size();)
        {
            ASSERT_EQ (found.state, PacketState::incomplete);
            const auto piece = std::min (packet.size() - sent, 1 + random() % 700);
            const auto* const from = packet.data() + sent;
            waiting.insert (waiting.end(), from, from + piece);
            sent += piece;
            found = readPacket (waiting);
        }
        ASSERT_EQ (found.state, PacketState::complete);
        ASSERT_EQ (found.type, type);
        ASSERT_THAT (found.payload, ElementsAreArray (payload));
        waiting.clear();
    }
}

TEST (PacketCodec, KnowsBrokenPacketsFromTheirHeader)
{
    const auto stateOf = [] (const char* hex)
    {
        auto bytes = fromHex (hex);
        return readPacket (bytes).state;
    };
    EXPECT_EQ (stateOf ("36"), PacketState::wrongMark);
    EXPECT_EQ (stateOf ("37 30 03 FC"), PacketState::incomplete); // 1020 bytes
    EXPECT_EQ (stateOf ("37 30 03 FD"), PacketState::wrongLength);
    EXPECT_EQ (stateOf (""), PacketState::incomplete);
}

TEST (PacketCodec, CutsWhatDoesNotFit)
{
    PacketBuffer out;
    EXPECT_EQ (writePacket (out, 1, ByteVector (4), ByteVector (2000)), maxPacket);
    EXPECT_EQ (writePacket (out, 1, ByteVector (2000), ByteVector (4)), maxPacket);
}

//==============================================================================
TEST (SessionChallenge, IsAnsweredAsPeersExpect)
{
    std::vector<uint32_t> answers;
    for (uint8_t draws : { 1, 2, 3, 4, 5 })
        answers.push_back (Challenge{ 1 ^ Challenge::mask, draws }.answer());
    EXPECT_THAT (answers, ElementsAre (0x6AC1F425u, 0xFF4780EBu, 0xB8672F8Cu, 0xEEBC1448u, 0x00077EFFu));

    const auto challenge = Challenge::make (7);
    EXPECT_EQ (Challenge::read (challenge.write())->answer(), challenge.answer());
    EXPECT_EQ (Challenge::readAnswer (Challenge::writeAnswer (0x12345678)), 0x12345678u);
    EXPECT_FALSE (Challenge::read (ByteVector (4)));
    EXPECT_FALSE (Challenge::read (ByteVector (6)));
}

//==============================================================================
TEST (SubPortMessages, AreReadOnlyWhenWhole)
{
    const auto readsOnly = [] (const ByteVector& payload, auto read)
    {
        EXPECT_TRUE (read (payload));
        EXPECT_FALSE (read (Bytes (payload).first (payload.size() - 1)));
        for (const uint8_t unknownType : { 0, 5, 255 })
        {
            auto wrong = payload;
            wrong[0] = unknownType;
            EXPECT_FALSE (read (wrong));
        }
    };
    size_t count;
    readsOnly (SubPortListSubscribe{ 2, false }.write(), SubPortListSubscribe::read);
    readsOnly (SubPortListPage::write (2, {}, 0, count), SubPortListPage::read);
    readsOnly (SubPortOpen{ 2, 3, 1, {} }.write(), SubPortOpen::read);
    readsOnly (SubPortOpenReply{ 2, 1, 3, 2, 7, 9, 0 }.write(), SubPortOpenReply::read);
    readsOnly (SubPortClose{ 2, 4, 5, 6 }.write(), SubPortClose::read);
    readsOnly (SubPortFlags{ 2, 3, 8, 9 }.write(), SubPortFlags::read);
    readsOnly (SubPortData{ 2, 5, {} }.writeHeader(), SubPortData::read);

    const auto reply = *SubPortOpenReply::read (SubPortOpenReply{ 2, 1, 3, 2, 7, 9, 4 }.write());
    EXPECT_THAT ((std::vector<int>{ reply.portKind, reply.offered, reply.open, reply.providerIndex,
                                    reply.requesterIndex, reply.reason }),
                 ElementsAre (1, 3, 2, 7, 9, 4));
    const auto close = *SubPortClose::read (SubPortClose{ 2, 4, 5, 6 }.write());
    EXPECT_THAT ((std::vector<int>{ close.senderIndex, close.receiverIndex, close.reason }),
                 ElementsAre (4, 5, 6));
    // The entries end beyond the total.
    EXPECT_FALSE (SubPortListPage::read (fromHex ("02 01 00 01 00 01 00 01")));
}

// The clean text of a name can be longer than the received one.
TEST (SubPortMessages, NamesAreCleanTextWhateverComes)
{
    size_t count;
    const std::vector<QTMNP_SubPort_Info> list{ makeInfo ("Z\xFCrich\xFF\n"), makeInfo ("Keys") };
    const auto page = SubPortListPage::read (SubPortListPage::write (2, list, 0, count));
    ASSERT_TRUE (page);
    ASSERT_EQ (page->entries.size(), 2u);
    EXPECT_EQ (page->entries[0].name, "Z\xC3\xBCrich\xC3\xBF?");
    EXPECT_EQ (page->entries[1].name, "Keys");
    EXPECT_EQ (SubPortOpen::read (SubPortOpen{ 2, 3, 1, "a\x1B\xFF" }.write())->name, "a?\xC3\xBF");
}

TEST (SubPortMessages, LongListsTravelInPages)
{
    std::vector<QTMNP_SubPort_Info> list;
    for (int i = 0; i < 300; ++i)
        list.push_back (makeInfo (("Port " + std::to_string (i)).c_str()));
    list[7].name = Tarv::BString (std::string (250, 'x'));

    std::vector<ByteVector> pages;
    for (size_t first = 0, count = 0; first < list.size(); first += count)
        pages.push_back (SubPortListPage::write (2, list, first, count));
    ASSERT_GE (pages.size(), 3u);

    SubPortListReader reader;
    const auto add = [&] (size_t page) { return reader.add (*SubPortListPage::read (pages[page])); };

    // Repeated, missing and foreign pages neither complete a list nor add to it.
    EXPECT_FALSE (add (1));
    EXPECT_FALSE (add (0));
    EXPECT_FALSE (add (2));
    EXPECT_FALSE (add (0));
    EXPECT_FALSE (add (1));
    EXPECT_FALSE (add (1));
    std::optional<std::vector<QTMNP_SubPort_Info>> complete;
    for (size_t page = 2; page < pages.size(); ++page)
    {
        EXPECT_FALSE (complete);
        complete = add (page);
    }
    ASSERT_TRUE (complete);
    ASSERT_EQ (complete->size(), list.size());
    EXPECT_EQ (complete->at (7).name.length(), 200);
    EXPECT_EQ (complete->back().name, "Port 299");
    EXPECT_FALSE (add (pages.size() - 1));
}

TEST (SubPortMessages, CountOnlyForTheRightSide)
{
    const uint8_t provider = QTMNP_Cap_SubPortProvider, consumer = QTMNP_Cap_SubPortConsumer;

    struct Case
    {
        int type;
        bool atProvider, atConsumer;
    };

    for (const auto& [type, atProvider, atConsumer] : { Case{ QTMNP_MT_SubPortListSubscribe, true, false },
                                                        { QTMNP_MT_SubPortList, false, true },
                                                        { QTMNP_MT_SubPortOpen, true, false },
                                                        { QTMNP_MT_SubPortOpenReply, false, true },
                                                        { QTMNP_MT_SubPortClose, true, true },
                                                        { QTMNP_MT_SubPortFlags, false, true },
                                                        { QTMNP_MT_SubPortData, true, true } })
    {
        const auto message = static_cast<uint8_t> (type);
        EXPECT_EQ (isSubPortMessageAllowed (message, provider, consumer), atProvider) << type;
        EXPECT_EQ (isSubPortMessageAllowed (message, consumer, provider), atConsumer) << type;
        EXPECT_FALSE (isSubPortMessageAllowed (message, provider, provider)) << type;
    }
}
