// ctest: computer address-only
#include "support/JackServer.h"
#include "support/UsbDevices.h"
#include "support/WaitFor.h"

#include <csignal>
#include <filesystem>
#include <gmock/gmock.h>
#include <map>
#include <optional>
#include <string>
#include <thread>
#include <vector>

// The program itself on a computer with keyboards, a slow MIDI cable "UM-1" and no JACK server.
using support::Bytes;
using support::JackTool;
using support::SlowCable;
using support::UsbKeyboard;
using support::waitFor;
using testing::HasSubstr;
using testing::Not;

namespace
{

const auto program =
    (std::filesystem::read_symlink ("/proc/self/exe").parent_path() / "../KSPlayer").string();

std::string tell (std::vector<std::string> words)
{
    words.insert (words.begin(), program);
    return JackTool (words).finish();
}

bool isListed (const std::string& text)
{
    return waitFor ([&] { return tell ({ "-list" }).find (text) != std::string::npos; });
}

// The last value of each controller, and the notes that are still on.
struct Sound
{
    explicit Sound (const Bytes& bytes)
    {
        for (size_t i = 0; i + 2 < bytes.size(); i += 3)
            if (bytes[i] == 0xB0)
                faders[bytes[i + 1]] = bytes[i + 2];
            else if ((bytes[i] & 0xF0) == 0x90 && bytes[i + 2] > 0)
                ++notes[bytes[i + 1]];
            else
                notes.erase (bytes[i + 1]);
    }

    std::map<int, int> faders, notes;
};

} // namespace

TEST (PlugAndPlay, aKeyboardPlaysAsSoonAsTheProgramRuns)
{
    SlowCable cable (5);
    std::optional<UsbKeyboard> keys (std::in_place, "Keystation 49", 0);
    std::optional<UsbKeyboard> piano (std::in_place, "Digital Piano", 3);
    JackTool running ({ program });
    ASSERT_TRUE (isListed ("Keystation 49"));
    const auto list = tell ({ "-list" });
    const auto inputs = list.substr (list.find ("Inputs: ")), outputs = list.substr (list.find ("Outputs: "));
    for (const auto* name : { "Keystation 49", "Digital Piano", "UM-1" })
    {
        EXPECT_THAT (inputs.substr (0, inputs.find ('\n')), HasSubstr (name));
        EXPECT_THAT (outputs, HasSubstr (name));
    }
    EXPECT_THAT (list, Not (HasSubstr ("JACK")));

    tell ({ "-addRoute", "Keystation 49", "UM-1" });
    const Bytes note{ 0x90, 60, 64 }, other{ 0x90, 62, 64 };
    ASSERT_TRUE (isListed ("Route: "));
    keys->play (note);
    EXPECT_EQ (cable.receive (3), note);

    // Both come back in another order and in other sockets.
    keys.reset();
    EXPECT_EQ (cable.receive (3), (Bytes{ 0x80, 60, 64 }));
    piano.reset();
    piano.emplace ("Digital Piano", 0);
    keys.emplace ("Keystation 49", 4);
    ASSERT_TRUE (isListed ("Digital Piano"));
    piano->play (note);
    keys->play (other);
    EXPECT_EQ (cable.receive (3), other);

    // A dump, and a note that follows it
    Bytes dump (20000, 1);
    dump.front() = 0xF0;
    dump.back() = 0xF7;
    dump.insert (dump.end(), { 0x80, 62, 64 });
    keys->play (dump);
    EXPECT_EQ (cable.receive (dump.size()), dump);

    // Ten times what the cable carries: the last value of each fader arrives, and the end of each note.
    Bytes sent;
    for (int i = 0; i < 6000; ++i)
    {
        Bytes message{ 0xB0, static_cast<uint8_t> (20 + i % 8), static_cast<uint8_t> (i / 8 % 128) };
        if (i % 50 == 0)
            message.insert (message.end(), { 0x90, static_cast<uint8_t> (40 + i / 100 % 40),
                                             static_cast<uint8_t> (i % 100 == 0 ? 64 : 0) });
        keys->play (message);
        sent.insert (sent.end(), message.begin(), message.end());
        if (i % 10 == 0)
            std::this_thread::sleep_for (std::chrono::milliseconds (1));
    }
    keys->play ({ 0xB0, 19, 1 });
    Bytes heard;
    while (Sound (heard).faders.count (19) == 0)
    {
        const auto more = cable.receive (3);
        ASSERT_EQ (more.size(), 3u);
        heard.insert (heard.end(), more.begin(), more.end());
    }
    EXPECT_LT (heard.size(), sent.size());
    auto expected = Sound (sent).faders;
    expected[19] = 1;
    EXPECT_EQ (Sound (heard).faders, expected);
    EXPECT_THAT (Sound (heard).notes, testing::IsEmpty());
    EXPECT_EQ (running.end (SIGTERM), 0);
}

TEST (PlugAndPlay, equalKeyboardsKeepTheirRoutes)
{
    SlowCable cable (5);
    std::optional<UsbKeyboard> first (std::in_place, "Keys", 0), second (std::in_place, "Keys", 1);
    const Bytes note{ 0x90, 60, 64 };
    {
        JackTool running ({ program });
        ASSERT_TRUE (isListed ("Keys (2)"));
        tell ({ "-addRoute", "Keys (2)", "UM-1" });
        first->play ({ 0x90, 1, 1 });
        second->play (note);
        EXPECT_EQ (cable.receive (3), note);
        EXPECT_EQ (running.end (SIGTERM), 0);
    }
    first.reset();
    second.reset();
    second.emplace ("Keys", 1);
    JackTool running ({ program });
    ASSERT_TRUE (isListed ("Route: "));
    for (const bool isAlone : { true, false })
    {
        if (! isAlone)
        {
            first.emplace ("Keys", 0);
            ASSERT_TRUE (isListed ("Keys, Keys (2)"));
            first->play ({ 0x90, 1, 1 });
        }
        second->play (note);
        EXPECT_EQ (cable.receive (3), note);
    }
    EXPECT_EQ (running.end (SIGTERM), 0);
}
