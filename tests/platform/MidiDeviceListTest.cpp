#include "platform/linux/midi/midi_device_list.h"

#include <gtest/gtest.h>
#include <string>

using platform::MidiDeviceList;
using platform::ServerPort;

TEST (MidiDeviceList, namesInputAndOutputOfADeviceAlike)
{
    const struct
    {
        ServerPort port;
        const char* expected;
    } cases[] = {
        { { "system:midi_capture_1", { "USB-MIDI:midi/capture_1" } }, "USB-MIDI" },
        { { "system:midi_playback_1", { "USB-MIDI:midi/playback_1" } }, "USB-MIDI" },
        { { "system:midi_capture_2", { "USB-MIDI:midi/capture_2" } }, "USB-MIDI 2" },
        { { "system:midi_capture_3", { "Keys: 88:midi/capture_12" } }, "Keys: 88 12" },
        { { "system:midi_capture_4", { "Keys:midi/capture_x" } }, "Keys:midi/capture_x" },
        { { "system:midi_capture_5", {} }, "system:midi_capture_5" },
    };

    for (const auto& test : cases)
        EXPECT_EQ (MidiDeviceList::makeName (test.port), test.expected);
}

TEST (MidiDeviceList, aDeviceKeepsItsId)
{
    MidiDeviceList list;
    const ServerPort first{ "a:1", { "Keys:midi/capture_1" } }, second{ "a:2", { "Keys:midi/capture_1" } },
        pad{ "a:3", { "Pad" } };
    const std::string firstId = "jack:Keys:midi/capture_1", secondId = firstId + " #2";

    EXPECT_FALSE (list.update ({}));
    EXPECT_TRUE (list.update ({ first, second }));
    EXPECT_FALSE (list.update ({ second, first }));
    EXPECT_EQ (list.find (firstId)->jackName, "a:1");
    EXPECT_EQ (list.find (secondId)->jackName, "a:2");

    // The first device leaves. The second keeps its id.
    EXPECT_TRUE (list.update ({ second, pad }));
    EXPECT_FALSE (list.find (firstId));
    EXPECT_EQ (list.find (secondId)->jackName, "a:2");
    ASSERT_EQ (list.present().size(), 2u);
    EXPECT_EQ (list.present()[1].name, "Pad");

    // The first device returns with another JACK name.
    EXPECT_TRUE (list.update ({ { "a:9", first.aliases }, second, pad }));
    EXPECT_EQ (list.find (firstId)->jackName, "a:9");
    EXPECT_EQ (list.present().size(), 3u);
}
