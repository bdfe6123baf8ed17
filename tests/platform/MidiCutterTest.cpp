#include "platform/linux/midi_cutter.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

using platform::MidiCutter;
using Bytes = std::vector<uint8_t>;
using Messages = std::vector<Bytes>;

static Messages cut (MidiCutter& cutter, const Bytes& bytes)
{
    Messages messages;
    EXPECT_TRUE (cutter.cut (bytes.data(), bytes.size(),
                             [&] (auto* data, auto length)
                             {
                                 messages.emplace_back (data, data + length);
                                 return true;
                             }));
    return messages;
}

TEST (MidiCutter, makesWholeMessages)
{
    const struct
    {
        const char* name;
        Messages calls, expected;
    } cases[] = {
        { "running status, also over calls",
          { { 0x90, 60, 64, 62, 64 }, { 64, 64 } },
          { { 0x90, 60, 64 }, { 0x90, 62, 64 }, { 0x90, 64, 64 } } },
        { "a message in two calls", { { 0xE0, 1 }, { 2, 0xC1, 5 } }, { { 0xE0, 1, 2 }, { 0xC1, 5 } } },
        { "clock inside a message and a SysEx",
          { { 0x90, 0xF8, 60, 64 }, { 0xF0, 1, 0xFE, 2, 0xF7 } },
          { { 0xF8 }, { 0x90, 60, 64 }, { 0xFE }, { 0xF0, 1, 2, 0xF7 } } },
        { "system messages end running status",
          { { 0x90, 60, 64, 0xF1, 5, 60, 64, 0xF6, 0xF2, 1, 2 } },
          { { 0x90, 60, 64 }, { 0xF1, 5 }, { 0xF6 }, { 0xF2, 1, 2 } } },
        { "a SysEx in pieces", { { 0xF0, 1 }, { 2, 3 }, { 0xF7 } }, { { 0xF0, 1, 2, 3, 0xF7 } } },
        { "a note of another sender between two pieces",
          { { 0xF0, 1 }, { 0x90, 60, 64 }, { 0xF8 }, { 2, 0xF7 } },
          { { 0x90, 60, 64 }, { 0xF8 }, { 0xF0, 1, 2, 0xF7 } } },
        { "a SysEx that a status ends",
          { { 0xF0, 1, 0x90, 60, 64 } },
          { { 0xF0, 1, 0xF7 }, { 0x90, 60, 64 } } },
        { "a SysEx that another one ends",
          { { 0xF0, 1 }, { 0xF0, 2, 0xF7 } },
          { { 0xF0, 1, 0xF7 }, { 0xF0, 2, 0xF7 } } },
        { "bytes that belong to nothing", { { 1, 2, 0xF7 }, { 0xB0, 1 }, { 0xC0, 3 } }, { { 0xC0, 3 } } },
    };

    for (const auto& test : cases)
    {
        SCOPED_TRACE (test.name);
        MidiCutter cutter;
        Messages messages;
        for (const auto& call : test.calls)
            for (auto& message : cut (cutter, call))
                messages.push_back (message);
        EXPECT_EQ (messages, test.expected);
    }
}

TEST (MidiCutter, splitsOnlyWhatIsTooLong)
{
    Bytes sysEx (MidiCutter::longestMessage, 5);
    sysEx.front() = 0xF0;
    sysEx.back() = 0xF7;
    MidiCutter cutter;
    EXPECT_EQ (cut (cutter, sysEx), Messages{ sysEx });

    sysEx.insert (sysEx.begin() + 1, 6);
    const auto pieces = cut (cutter, sysEx);
    ASSERT_EQ (pieces.size(), 2u);
    EXPECT_EQ (pieces[0], Bytes (sysEx.begin(), sysEx.end() - 1));
    EXPECT_EQ (pieces[1], Bytes{ 0xF7 });
}

TEST (MidiCutter, dropsTheRestOfWhatWasRefused)
{
    MidiCutter cutter;
    const Bytes sysEx (40000, 1), start{ 0xF0 };
    cut (cutter, start);
    EXPECT_FALSE (cutter.cut (sysEx.data(), sysEx.size(), [] (auto*, auto) { return false; }));
    EXPECT_EQ (cut (cutter, { 2, 3, 0xF7, 0x80, 60, 0 }), (Messages{ { 0x80, 60, 0 } }));
}
