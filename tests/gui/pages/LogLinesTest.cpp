// ctest: address-only
#include "gui/pages/LogLines.h"

#include "midi/ports/MIDIMessage.h"
#include "midi/routing/MIDIAlias.h"

#include <gtest/gtest.h>
#include <vector>

using Tr::MIDIAlias;

TEST (LogLines, showsMessagesByTheirLevel)
{
    struct
    {
        int level;
        const char* text;
        bool verbose;
        const char* line; // null: no line is shown
    } const cases[] = {
        { 0, "To all", false, "To all" },
        { 1, "No port", false, "ERROR: No port" },
        { 1, "An ErrOr occurred", false, "An ErrOr occurred" },
        { 2, "Slow", false, nullptr },
        { 2, "Slow", true, "Slow" },
        { 3, "Port \"A\nERROR: fake\"", true, "Port \"A\n    ERROR: fake\"" },
        { 4, "Debug", true, nullptr },
    };

    for (const auto& c : cases)
    {
        const auto line = LogLines::forMessage (c.level, c.text, c.verbose);
        EXPECT_EQ (line.has_value(), c.line != nullptr) << c.text;
        EXPECT_EQ (line.value_or (""), c.line != nullptr ? c.line : "");
    }
}

TEST (LogLines, showsMidiMessages)
{
    const MIDIAlias keyboard ("Keyboard", MIDIAlias::input), synth ("Synth", MIDIAlias::output);
    const auto line = [] (const MIDIAlias& alias, const std::vector<uint8_t>& bytes, bool hex)
    {
        return LogLines::forMidi (&alias, { bytes.data(), static_cast<int> (bytes.size()) }, hex)
            .value_or ("none");
    };
    EXPECT_EQ (line (keyboard, { 0x90, 0x3c, 0x7f }, true), "MIDI IN  Keyboard  90 3C 7F");
    EXPECT_EQ (line (keyboard, { 0x90, 0x3c, 0x7f }, false),
               "MIDI IN  Keyboard  Channel 1 Note On 60 Velocity 127");
    EXPECT_EQ (line (synth, { 0xf0, 1, 2, 0xf7 }, false), "MIDI OUT Synth  4 bytes: F0 01 02 F7");

    const auto dump = line (synth, std::vector<uint8_t> (300, 0xab), false);
    EXPECT_TRUE (dump.starts_with ("MIDI OUT Synth  300 bytes: AB AB"));
    EXPECT_TRUE (dump.ends_with ("AB..."));
    EXPECT_EQ (dump.length(), std::string ("MIDI OUT Synth  300 bytes: ").length() + 100 * 3 - 1 + 3);

    EXPECT_EQ (line (MIDIAlias ("x", MIDIAlias::invalid), { 0xf8 }, true), "none");
    EXPECT_FALSE (LogLines::forMidi (nullptr, { "\xf8", 1 }, true));
}
