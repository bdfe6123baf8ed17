// ctest: computer serial address-only timeout=600
#include "support/JackServer.h"
#include "support/UsbDevices.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <gmock/gmock.h>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

// The program itself on a computer with keyboards, a slow MIDI cable "UM-1" and no JACK server.
using support::Bytes;
using support::JackTool;
using support::SlowCable;
using support::UsbKeyboard;

namespace
{

const auto program =
    (std::filesystem::read_symlink ("/proc/self/exe").parent_path() / "../KSPlayer").string();

// The program, which tells all that it does. It is ready when this returns.
struct Hub : JackTool
{
    explicit Hub (std::vector<std::string> words = {}) : JackTool (addTo (std::move (words)))
    {
        EXPECT_TRUE (waitFor ("All words: "));
    }

    static std::vector<std::string> addTo (std::vector<std::string> words)
    {
        words.insert (words.begin(), { program, "-verbose" });
        return words;
    }
};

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
    SlowCable cable (5, 800); // The emulated computer is slow, too.
    std::optional<UsbKeyboard> keys (std::in_place, "Keystation 49", 0);
    std::optional<UsbKeyboard> piano (std::in_place, "Digital Piano", 3);
    Hub hub ({ "-addRoute", "Keystation 49", "UM-1" });
    const Bytes note{ 0x90, 60, 64 }, other{ 0x90, 62, 64 };
    keys->play (note);
    EXPECT_EQ (cable.receive (3), note);
    EXPECT_THAT (JackTool ({ program, "-list" }).finish(),
                 testing::AllOf (testing::ContainsRegex ("Inputs: .*Digital Piano, .*Keystation 49, .*UM-1"),
                                 testing::ContainsRegex ("Outputs: .*Digital Piano, .*Keystation 49, .*UM-1"),
                                 testing::Not (testing::HasSubstr ("JACK"))));

    // Both come back in another order and in other sockets.
    keys.reset();
    EXPECT_EQ (cable.receive (3), (Bytes{ 0x80, 60, 64 }));
    piano.reset();
    ASSERT_TRUE (hub.waitFor ("Vanished MIDI OUTPUT"));
    piano.emplace ("Digital Piano", 0);
    keys.emplace ("Keystation 49", 4);
    Bytes heard;
    for (int i = 0; i < 100 && heard.empty(); ++i)
    {
        piano->play (note);
        keys->play (other);
        heard = cable.receive (3, std::chrono::milliseconds (200));
    }
    for (; ! heard.empty(); heard = cable.receive (3, std::chrono::milliseconds (500)))
        EXPECT_EQ (heard, other);

    // A dump, and a note that follows it
    Bytes dump (2000, 1);
    dump.front() = 0xF0;
    dump.back() = 0xF7;
    dump.insert (dump.end(), { 0x80, 62, 64 });
    keys->play (dump);
    EXPECT_EQ (cable.receive (dump.size()), dump);

    // More than the cable carries: the last value of each fader arrives, and the end of each note.
    Bytes sent;
    for (int i = 0; i < 500; ++i)
    {
        Bytes messages;
        for (int fader = 0; fader < 16; ++fader)
            messages.insert (messages.end(),
                             { 0xB0, static_cast<uint8_t> (20 + fader), static_cast<uint8_t> (i % 128) });
        messages.insert (messages.end(), { 0x90, static_cast<uint8_t> (40 + i / 2 % 40),
                                           static_cast<uint8_t> (i % 2 == 0 ? 64 : 0) });
        keys->play (messages);
        sent.insert (sent.end(), messages.begin(), messages.end());
    }
    const Bytes last{ 0xB0, 19, 1 };
    keys->play (last);
    do
    {
        const auto more = cable.receive (3);
        ASSERT_EQ (more.size(), 3u);
        heard.insert (heard.end(), more.begin(), more.end());
    } while (! std::equal (last.begin(), last.end(), heard.end() - 3));
    EXPECT_LT (heard.size(), sent.size());
    sent.insert (sent.end(), last.begin(), last.end());
    EXPECT_EQ (Sound (heard).faders, Sound (sent).faders);
    EXPECT_THAT (Sound (heard).notes, testing::IsEmpty());
    EXPECT_EQ (hub.end (SIGTERM), 0);
}

TEST (PlugAndPlay, equalKeyboardsKeepTheirRoutes)
{
    SlowCable cable (5);
    std::optional<UsbKeyboard> first (std::in_place, "Keys", 0), second (std::in_place, "Keys", 1);
    const Bytes note{ 0x90, 60, 64 }, end{ 0x80, 60, 64 };
    {
        Hub hub ({ "-addRoute", "Keys (2)", "UM-1" });
        first->play ({ 0x90, 1, 1 });
        second->play (note);
        EXPECT_EQ (cable.receive (3), note);
        EXPECT_EQ (hub.end (SIGTERM), 0);
        EXPECT_EQ (cable.receive (3), end);
    }
    first.reset();
    second.reset();
    second.emplace ("Keys", 1);
    Hub hub;
    second->play (note);
    EXPECT_EQ (cable.receive (3), note);
    first.emplace ("Keys", 0);
    EXPECT_TRUE (hub.waitFor ("Discovered MIDI INPUT : Keys"));
    first->play ({ 0x90, 1, 1 });
    second->play (end);
    EXPECT_EQ (cable.receive (3), end);
    EXPECT_EQ (hub.end (SIGTERM), 0);
}
