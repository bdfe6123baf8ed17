// ctest: lock=jack
#include "support/JackServer.h"

#include <csignal>
#include <filesystem>
#include <gmock/gmock.h>
#include <optional>
#include <string>
#include <utility>
#include <vector>

// The program itself, with a keyboard and instruments that come and go.
using support::Bytes;
using support::JackTool;
using testing::HasSubstr;

namespace
{

const auto program =
    (std::filesystem::read_symlink ("/proc/self/exe").parent_path() / "../KSPlayer").string();

struct Instrument : support::JackPeer
{
    Instrument (const char* jackName, const char* name) : JackPeer (jackName, Kind::hardware, name) {}
};

struct RunningHub : JackTool
{
    RunningHub() : JackTool ({ program, "-verbose" }) { EXPECT_TRUE (waitFor ("All words: ")); }
};

// What a later start is answered, and its code.
std::pair<int, std::string> tell (std::vector<std::string> words)
{
    words.insert (words.begin(), program);
    JackTool start (words);
    const int code = start.end (0);
    return { code, start.finish() };
}

// As soon as the new way is there. Nobody else hears the note then.
testing::AssertionResult plays (Instrument& keys, Instrument& heard)
{
    while (! heard.receive (std::chrono::milliseconds (1)).empty())
        ;
    for (int i = 0; i < 100; ++i)
    {
        keys.send ({ 0x90, 60, 64 });
        if (! heard.receive (std::chrono::milliseconds (200)).empty())
            return testing::AssertionSuccess();
    }
    return testing::AssertionFailure() << "no note arrived";
}

} // namespace

TEST (Aliases, aReplacedInstrumentPlaysAgainWhenTheOldOneHasGone)
{
    support::JackServer server;
    Instrument keys ("keys", "Keys");
    std::optional<Instrument> mpk (std::in_place, "mpk", "MPK"), synth (std::in_place, "synth", "Synth");
    {
        RunningHub hub;
        EXPECT_EQ (tell ({ "-addRoute", "Keys", "Synth" }).first, 0);
        EXPECT_TRUE (plays (keys, *synth));
        const auto [code, answer] = tell ({ "-assignAlias", "Synth", "MPK" });
        EXPECT_EQ (code, 1);
        EXPECT_THAT (answer, HasSubstr ("\"Synth\" is plugged in"));

        synth.reset();
        ASSERT_TRUE (hub.waitFor ("Vanished MIDI OUTPUT  : Synth"));
        EXPECT_THAT (tell ({ "-list" }).second, HasSubstr ("Not plugged in: Synth"));
        EXPECT_EQ (tell ({ "-assignAlias", "Synth", "MPK" }).first, 0);
        EXPECT_TRUE (plays (keys, *mpk));
        EXPECT_THAT (tell ({ "-list" }).second, Not (HasSubstr ("Not plugged in")));

        synth.emplace ("synth", "Synth");
        EXPECT_TRUE (plays (keys, *synth));
        synth.reset();
        EXPECT_TRUE (plays (keys, *mpk));
        synth.emplace ("synth", "Synth");
        EXPECT_TRUE (plays (keys, *synth));
        EXPECT_EQ (hub.end (SIGTERM), 0);
    }
    synth.reset();
    RunningHub hub;
    EXPECT_TRUE (plays (keys, *mpk));
    mpk.reset();
    ASSERT_TRUE (hub.waitFor ("Vanished MIDI OUTPUT  : MPK"));
    EXPECT_THAT (tell ({ "-list" }).second, HasSubstr ("Not plugged in: Synth"));
    EXPECT_EQ (hub.end (SIGTERM), 0);

    RunningHub next;
    EXPECT_THAT (tell ({ "-list" }).second, HasSubstr ("Not plugged in: Synth"));
    EXPECT_EQ (next.end (SIGTERM), 0);
}
