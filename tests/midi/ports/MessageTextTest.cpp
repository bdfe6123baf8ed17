#include "midi/ports/MessageText.h"

#include "midi/ports/MIDIMessage.h"

#include <gmock/gmock.h>
#include <vector>

using namespace Tr;
using Tarv::BString;

TEST (MessageText, DescribesShortMessagesAndDumpsTheRest)
{
    struct Case
    {
        std::vector<uint8_t> bytes;
        const char* text;
    };

    for (const auto& [bytes, text] : { Case{ { 0x91, 0x3C, 0x64 }, "Channel 2 Note On 60 Velocity 100" },
                                       { { 0x8F, 1, 2 }, "Channel 16 Note Off 1 Velocity 2" },
                                       { { 0xA0, 1, 2 }, "Channel 1 Aftertouch Note 1 Value 2" },
                                       { { 0xB0, 7, 127 }, "Channel 1 CC #7 Value 127" },
                                       { { 0xC0, 5 }, "Channel 1 Program Change 5" },
                                       { { 0xD0, 5 }, "Channel 1 Channel Pressure 5" },
                                       { { 0xE0, 0, 0 }, "Channel 1 Pitch Bend -8192" },
                                       { { 0xE0, 127, 127 }, "Channel 1 Pitch Bend 8191" },
                                       { { 0xF1, 0x25 }, "MTC Quarter Frame 2, 5" },
                                       { { 0xF2, 1, 2 }, "Song Position Pointer 257" },
                                       { { 0xF3, 9 }, "Song Select 9" },
                                       { { 0xF6 }, "Tune Request" },
                                       { { 0xF8 }, "Timing Clock" },
                                       { { 0xFF }, "Reset" },
                                       { { 0xF0, 0x7E, 0xF7 }, "F0 7E F7" },
                                       { { 0x90, 0x3C }, "90 3C" },
                                       { { 0x3C, 0x40 }, "3C 40" },
                                       { { 0xF4 }, "F4" },
                                       { {}, "" } })
        EXPECT_EQ (midiMessageToText (MIDIMessage (bytes.data(), static_cast<int> (bytes.size()))),
                   BString (text));
}
