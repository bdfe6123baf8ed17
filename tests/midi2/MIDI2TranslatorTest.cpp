#include "midi2/MIDI2Translator.h"

#include "midi2/Hex.h"
#include "support/LogCapture.h"

#include <gmock/gmock.h>
#include <random>
#include <string>

using namespace Tr;
using testing::ElementsAre;

namespace
{

struct Translation : MIDI2Translator::Listener
{
    explicit Translation (bool usesMIDI1Protocol = false)
    {
        translator.usesMIDI1Protocol = usesMIDI1Protocol;
        translator.listener = this;
    }

    void onUMPPacket (const uint8_t* packet) override { out += toHex (packet, umpPacketSize (packet)) + " "; }

    void onMIDI1Message (const MIDIMessage& message, int group) override
    {
        const int dataEnd = message.length - (message.data[0] == 0xF0);
        for (int i = 0; i < message.length; ++i)
            allWhole = allWhole && (message.data[i] >= 0x80) == (i == 0 || i >= dataEnd);
        out += (group == 0 ? "" : std::to_string (group) + ":") + toHex (message.data, message.length) + " ";
    }

    // Translates messages, each given as hexadecimal text. Returns the packets, or "" if there are none.
    std::string toUMP (std::initializer_list<const char*> messages)
    {
        for (const auto* text : messages)
        {
            const auto bytes = fromHex (text);
            const auto before = out.size();
            const bool came =
                translator.midi1ToUMP (MIDIMessage (bytes.data(), static_cast<int> (bytes.size())));
            EXPECT_EQ (came, out.size() > before) << text;
        }
        return std::exchange (out, {});
    }

    std::string toMIDI1 (const std::string& packets)
    {
        auto bytes = fromHex (packets);
        bytes.resize (bytes.size() + 16);
        for (size_t i = 0; i + 16 < bytes.size(); i += static_cast<size_t> (umpPacketSize (&bytes[i])))
            translator.umpToMIDI1 (&bytes[i]);
        return std::exchange (out, {});
    }

    MIDI2Translator translator;
    std::string out;
    bool allWhole = true;
};

} // namespace

TEST (UmpFormat, valuesKeepTheirEndsAndTheirCentre)
{
    for (const auto& [value, expected] :
         { std::pair{ 0u, 0u }, { 1u, 0x200u }, { 64u, 0x8000u }, { 65u, 0x8208u }, { 127u, 0xFFFFu } })
        EXPECT_EQ (scaleUp (value, 7, 16), expected);
    EXPECT_EQ (scaleUp (127, 7, 32), 0xFFFFFFFF);
    EXPECT_EQ (scaleUp (0x2001, 14, 32), 0x80040020);
    for (uint32_t value = 0; value < 128; ++value)
    {
        EXPECT_EQ (scaleUp (value, 7, 32) >> 25, value);
        EXPECT_EQ (scaleUp (value, 7, 16) >> 9, value);
    }
    for (uint32_t value = 0; value < 16384; ++value)
        EXPECT_EQ (scaleUp (value, 14, 32) >> 18, value);

    std::string words;
    for (uint8_t type = 0; type < 16; ++type)
    {
        const auto first = static_cast<uint8_t> (type << 4 | 5);
        words += std::to_string (umpPacketWords (&first));
    }
    EXPECT_EQ (words, "1112241122233444");
}

TEST (MIDI2Translator, messagesBecomePackets)
{
    struct Case
    {
        std::initializer_list<const char*> messages;
        const char* midi2;
        const char* midi1;
    };

    const Case cases[] = {
        { { "903C64" }, "40903C00C9240000 ", "20903C64 " },
        { { "903C40" }, "40903C0080000000 ", "20903C40 " },
        { { "903C00" }, "40803C0080000000 ", "20903C00 " },
        { { "853C7F" }, "40853C00FFFF0000 ", "20853C7F " },
        { { "A03C41" }, "40A03C0082082082 ", "20A03C41 " },
        { { "B00700" }, "40B0070000000000 ", "20B00700 " },
        { { "D040" }, "40D0000080000000 ", "20D04000 " },
        { { "E00040" }, "40E0000080000000 ", "20E00040 " },
        { { "EF7F7F" }, "40EF0000FFFFFFFF ", "20EF7F7F " },
        { { "F8" }, "10F80000 ", "10F80000 " },
        { { "F20102" }, "10F20102 ", "10F20102 " },
        { { "F0F7" }, "3000000000000000 ", "3000000000000000 " },
        { { "F07E7F0601F7" }, "30047E7F06010000 ", "30047E7F06010000 " },
        { { "B06500", "B06400", "B00602", "B02600" },
          "40B0650000000000 40B0640000000000 40B0060004000000 4020000004000000 40B0260000000000 ",
          "20B06500 20B06400 20B00602 20B02600 " },
        { { "B10001", "B12002", "C105", "C105" },
          "40B1000002000000 40B1200004000000 40C1000105000102 40C1000005000000 ",
          "20B10001 20B12002 20C10500 20C10500 " },
        // Each channel has its own bank, even if all banks come before the first program.
        { { "B00001", "B10002", "C005", "C106" },
          "40B0000002000000 40B1000004000000 40C0000105000100 40C1000106000200 ",
          "20B00001 20B10002 20C00500 20C10600 " },
        { { "B06400", "B02600" }, "40B0640000000000 40B0260000000000 ", "20B06400 20B02600 " },
        // Incomplete messages, and texts that are no message at all.
        { { "903C", "3C40", "F4", "F7", "F001", "" }, "", "" },
        // A byte that doesn't exist in MIDI 1.0 must not turn into another message.
        { { "90BCE4" }, "40903C00C9240000 ", "20903C64 " },
        { { "F081F7" }, "3001010000000000 ", "3001010000000000 " },
    };
    for (const auto& [messages, midi2, midi1] : cases)
    {
        std::string expected;
        for (const char* place = midi2; *place != 0; ++place)
            if (*place != ' ')
                expected += *place;
        auto got = Translation().toUMP (messages);
        std::erase (got, ' ');
        EXPECT_EQ (got, expected) << *messages.begin();
        EXPECT_EQ (Translation (true).toUMP (messages), midi1) << *messages.begin();
    }
}

TEST (MIDI2Translator, aDataEntrySendsItsParameterAgain)
{
    Translation translation;
    EXPECT_EQ (translation.toUMP ({ "B16301", "B16202", "B10603" }).size(), 3u * 17);
    EXPECT_EQ (translation.toUMP ({ "B12604" }), "4031010206100000 40B1260008000000 ");
    EXPECT_EQ (translation.toUMP ({ "B12604" }), "4031010206100000 40B1260008000000 ");
    EXPECT_EQ (translation.toUMP ({ "B16500", "B12604" }), "40B1650000000000 40B1260008000000 ");
}

TEST (MIDI2Translator, packetsBecomeMessages)
{
    for (const auto& [packets, expected] : std::initializer_list<std::pair<const char*, const char*>>{
             { "4020123404000000", "B06512 B06434 B00602 B02600 " },
             { "4231123404040000", "2:B16312 2:B16234 2:B10602 2:B12601 " },
             { "40903C0000340000", "903C01 " },
             { "40903C00C9240000", "903C64 " },
             { "40803C0000340000", "803C00 " },
             { "40A03C0080000000", "A03C40 " },
             { "40C0000105000102", "B00001 B02002 C005 " },
             { "40C0000005000102", "C005 " },
             { "40D00000FFFFFFFF", "D07F " },
             { "40E0000080000000", "E00040 " },
             { "20903C64", "903C64 " },
             { "20903CE4", "903C64 " },
             { "4020928404000000", "B06512 B06404 B00602 B02600 " },
             { "10F80000", "F8 " },
             { "10F00000", "" },
             { "40F0000000000000", "" },
             { "00200000", "" },
             { "5004010203040000000000000000000000", "" },
             { "3000000000000000", "F0F7 " },
             { "30047E7F06010000", "F07E7F0601F7 " },
             { "3016010203040506 3032070800000000", "F00102030405060708F7 " },
             { "3026010203040506", "" },
             // Two groups at the same time.
             { "3011010000000000 3111020000000000 3031030000000000 3131040000000000",
               "F00103F7 1:F00204F7 " },
         })
    {
        std::string text = packets;
        std::erase (text, ' ');
        EXPECT_EQ (Translation().toMIDI1 (text), expected) << packets;
    }

    Translation filtered;
    filtered.translator.inputGroupFilter = 1;
    EXPECT_EQ (filtered.toMIDI1 ("20903C6421903C64"), "1:903C64 ");
    filtered.translator.listener = nullptr;
    EXPECT_EQ (filtered.toMIDI1 ("21903C64"), "");
}

TEST (MIDI2Translator, sysExComesBackAsItWas)
{
    Translation translation;
    for (size_t size = 0; size <= 20; ++size)
    {
        std::string text = "F0";
        for (size_t i = 0; i < size; ++i)
            text += toHex (reinterpret_cast<const uint8_t*> (&i), 1);
        text += "F7";
        auto packets = translation.toUMP ({ text.c_str() });
        EXPECT_EQ (packets.size(), 17 * std::max<size_t> (1, (size + 5) / 6));
        std::erase (packets, ' ');
        EXPECT_EQ (translation.toMIDI1 (packets), text + " ");
    }
}

TEST (MIDI2Translator, brokenSysExIsReportedAndEndsNowhere)
{
    LogCapture log;
    Translation translation;
    EXPECT_EQ (translation.toMIDI1 ("30160102030405063011070000000000"
                                    "3031080000000000"),
               "F00708F7 ");
    EXPECT_EQ (translation.toMIDI1 ("30070102030405063040010000000000"), "");
    EXPECT_THAT (log.take(),
                 ElementsAre ("2 interrupted ongoing UMP Sys-Ex 7 stream 0: discard 7 previous bytes.",
                              "2 received invalid UMP Sys-Ex 7 with status=0 length=7",
                              "2 received invalid UMP Sys-Ex 7 with status=4 length=0"));

    // If something was lost between two packets, they must not become one message.
    EXPECT_EQ (translation.toMIDI1 ("3016010203040506"), "");
    translation.translator.dropOpenSysEx();
    EXPECT_EQ (translation.toMIDI1 ("3031070000000000"), "");

    // A SysEx without an end.
    translation.toMIDI1 ("3016010203040506");
    const auto packet = fromHex ("3026010203040506");
    for (int i = 0; i < 1024 * 1024 / 6 + 1; ++i)
        translation.translator.umpToMIDI1 (packet.data());
    EXPECT_EQ (log.take().size(), 1u);
    EXPECT_EQ (translation.toMIDI1 ("3031070000000000"), "");
}

TEST (MIDI2Translator, randomPacketsDoNoHarm)
{
    LogCapture log;
    Translation translation;
    std::mt19937 random (1);
    for (int i = 0; i < 200000; ++i)
    {
        std::vector<uint8_t> packet (16);
        for (auto& byte : packet)
            byte = static_cast<uint8_t> (random());
        packet.resize (static_cast<size_t> (umpPacketSize (packet.data()))); // shows if more is read
        const auto exact = packet;
        translation.translator.umpToMIDI1 (exact.data());
        ASSERT_TRUE (translation.allWhole) << toHex (exact.data(), static_cast<int> (exact.size()));
        translation.out.clear();
    }
}

TEST (UMPSysExDecoder, putsMessagesOf8BitsTogether)
{
    struct Recorder : UMPSysExDecoder::Listener
    {
        void onSysEx8Packet (int, int stream, const uint8_t*, int length, bool isStart, bool isEnd,
                             bool isAbort) override
        {
            out += std::to_string (stream) + "," + std::to_string (length) + (isStart ? "s" : "")
                   + (isEnd ? "e" : "") + (isAbort ? "a" : "") + " ";
        }

        void onSysEx8Message (int, int, const uint8_t* bytes, int length) override
        {
            out += toHex (bytes, length) + " ";
        }

        std::string out;
    } recorder;

    UMPSysExDecoder decoder (recorder);
    decoder.joins8 = true;
    for (const auto* text : { "5012018182000000000000000000000000", "5032018384000000000000000000000000",
                              "5012029192000000000000000000000000", "503F020000000000000000000000000000",
                              "5032029394000000000000000000000000" })
        EXPECT_TRUE (decoder.decode (fromHex (text).data()));
    EXPECT_EQ (recorder.out, "1,2s 1,2e 81828384 2,2s 2,0ea 2,2e ");
}
