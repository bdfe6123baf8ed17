// ctest: timeout=300
#include "app/Program.h"
#include "foundation/BIniFile.h"
#include "support/JackServer.h"
#include "support/WaitFor.h"

#include <asm/termbits.h>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <optional>
#include <string>
#include <sys/ioctl.h>
#include <unistd.h>
#include <utility>
#include <vector>

// The program itself, with a keyboard, instruments that come and go, and the serial port COM33. What the user
// has set outlasts ports, projects and crashes.
using support::LaunchedProgram;
using tested::program;
using testing::HasSubstr;
using testing::Not;

namespace
{

const std::string home = getenv ("HOME");

struct Instrument : support::JackPeer
{
    Instrument (const char* jackName, const char* name) : JackPeer (jackName, Kind::hardware, name) {}
};

class Line
{
public:
    Line()
    {
        char path[256];
        if (master < 0 || grantpt (master) != 0 || unlockpt (master) != 0
            || ptsname_r (master, path, sizeof (path)) != 0
            || (slave = open (path, O_RDWR | O_NOCTTY | O_CLOEXEC)) < 0)
            throw std::runtime_error ("no pseudo-terminal");
        file = path;
    }

    ~Line()
    {
        close (slave);
        close (master);
    }

    Line (const Line&) = delete;
    Line& operator= (const Line&) = delete;

    bool hasSpeed (unsigned bitsPerSecond) const
    {
        termios2 settings{};
        return support::waitFor (
            [&] { return ioctl (slave, TCGETS2, &settings) == 0 && settings.c_ospeed == bitsPerSecond; });
    }

    // A hub has the line to itself. When it is killed, the system keeps other programs out until no program
    // has the line open, but the test always has it open.
    void release() const { ioctl (slave, TIOCNXCL); }

    std::string file;

private:
    const int master = posix_openpt (O_RDWR | O_NOCTTY | O_CLOEXEC);
    int slave = -1;
};

struct RunningHub : LaunchedProgram
{
    RunningHub() : LaunchedProgram ({ program, "-verbose" }) { EXPECT_TRUE (waitFor ("All commands: ")); }

    // Starts a hub that has the line as its only serial port, because it sees a /dev of its own.
    explicit RunningHub (const Line& line) :
        LaunchedProgram ({ "unshare", "-m", "sh", "-ec",
                           "mkdir -p ~/dev; mount --rbind /dev ~/dev; mount -t tmpfs dev /dev\n"
                           "ln -s ~/dev/* /dev/; rm -f /dev/tty[SUA]*; ln -s ~"
                               + line.file + " /dev/ttyUSB0; ln -s ttyUSB0 /dev/synth; exec " + program
                               + " -verbose" })
    {
        EXPECT_TRUE (waitFor ("All commands: "));
    }
};

// Returns the exit code and the answer of a later start.
std::pair<int, std::string> tell (std::vector<std::string> words)
{
    words.insert (words.begin(), program);
    LaunchedProgram start (words);
    const int code = start.end (0);
    return { code, start.finish() };
}

// Whether the hub lists this alias as not plugged in. Waits for that, because a JACK server needs some
// seconds after a client was killed.
bool isMissed (const std::string& alias)
{
    return support::waitFor (
        [&]
        { return tell ({ "-list" }).second.find ("Not plugged in: " + alias + "\n") != std::string::npos; });
}

// Plays notes until one arrives, which must be soon.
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

TEST (UserChoices, playsTheNewInstrumentWhileTheOldOneIsAway)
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
        EXPECT_TRUE (isMissed ("Synth"));
        EXPECT_THAT (tell ({ "-addRoute", "MPK", "Synth" }).second, HasSubstr ("Not plugged in: Synth"));
        EXPECT_EQ (tell ({ "-delRoute", "MPK", "Synth" }).first, 0);
        EXPECT_THAT (tell ({ "-assignAlias", "Lead", "Synth" }).second, HasSubstr ("Not plugged in: Synth"));
        EXPECT_EQ (tell ({ "-addRoute", "Keys", "Lead" }).first, 0);
        // The output with this name is missed already.
        EXPECT_THAT (tell ({ "-addRoute", "Lead", "MPK" }).second, HasSubstr ("Not plugged in: Lead\n"));
        EXPECT_EQ (tell ({ "-delRoute", "Keys", "Lead", "-delRoute", "Lead", "MPK" }).first, 0);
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
    {
        RunningHub hub;
        EXPECT_TRUE (plays (keys, *mpk));
        mpk.reset();
        ASSERT_TRUE (hub.waitFor ("Vanished MIDI OUTPUT  : MPK"));
        EXPECT_TRUE (isMissed ("Synth"));
        EXPECT_EQ (hub.end (SIGTERM), 0);
    }
    RunningHub hub;
    EXPECT_TRUE (isMissed ("Synth"));
    EXPECT_EQ (hub.end (SIGTERM), 0);
}

TEST (UserChoices, comeBackWhenAProjectCloses)
{
    Tarv::BIniFile project;
    project.path = (home + "/song.tksp").c_str();
    project.setString ("Serial Port Config", "0", R"(<Config Device="COM33" BaudRate="9600"/>)");
    project.setString (
        "MIDI.routes", "Routes",
        R"(<MIDIRoutes><Route><From Name="Keys" Type="in" Device="Keys"/>)"
        R"(<To Name="Lead" Type="out" Device="Old Synth"/></Route>)"
        R"(<Route><From Name="Keys" Type="in"/><To Name="Box" Type="out"/></Route></MIDIRoutes>)");
    ASSERT_TRUE (project.save());

    support::JackServer server;
    Instrument keys ("keys", "Keys"), mpk ("mpk", "MPK");
    const Line line;
    std::optional<RunningHub> hub (line);
    for (const std::vector<std::string>& words : std::initializer_list<std::vector<std::string>>{
             { "-assignSerialPortAlias", "Cable", "ttyUSB0", "-addSerialMIDI", "Cable", "Box" },
             { "-addSerialMIDI", "Cable", "Box" }, // for the second time
             { "-setSerialPortBaudrate", "/dev/synth", "38400" },
             { "-assignAlias", "Lead", "MPK" },
             { "-addRoute", "Keys", "Lead" },
             { "-addRoute", "Keys", "Box" } })
        EXPECT_EQ (tell (words).first, 0) << words[0];
    EXPECT_TRUE (plays (keys, mpk));
    EXPECT_TRUE (line.hasSpeed (38400));

    const auto openProject = [&]
    {
        EXPECT_EQ (tell ({ "-openProject", project.path.c_str() }).first, 0);
        EXPECT_TRUE (line.hasSpeed (9600));
        EXPECT_TRUE (isMissed ("Lead"));
    };
    const auto isOpenSaved = [&]
    {
        Tarv::BIniFile settings;
        settings.path = tested::settingsPath;
        return settings.loadFile() && settings.getString ("Current", "CurrentProject") == project.path;
    };
    const auto startAgain = [&] (int signal)
    {
        hub->end (signal);
        line.release();
        hub.emplace (line);
        EXPECT_TRUE (line.hasSpeed (9600));
    };
    for (const bool isKilled : { false, true })
    {
        SCOPED_TRACE (isKilled);
        openProject();
        if (isKilled)
        {
            ASSERT_TRUE (support::waitFor (isOpenSaved));
            startAgain (SIGKILL);
            EXPECT_TRUE (isMissed ("Lead"));
        }
        EXPECT_EQ (tell ({ "-closeProject" }).first, 0);
        EXPECT_TRUE (plays (keys, mpk));
        EXPECT_TRUE (line.hasSpeed (38400));
    }

    // What the user sets while a project is open counts at once, after the next start, and when the project
    // closes.
    openProject();
    EXPECT_EQ (tell ({ "-assignAlias", "Lead", "MPK" }).first, 0);
    EXPECT_TRUE (plays (keys, mpk));
    startAgain (SIGTERM);
    EXPECT_TRUE (plays (keys, mpk));
    EXPECT_EQ (tell ({ "-setSerialPortBaudrate", "/dev/ttyUSB0", "19200" }).first, 0);
    EXPECT_TRUE (line.hasSpeed (19200));
    EXPECT_EQ (tell ({ "-closeProject" }).first, 0);
    EXPECT_TRUE (plays (keys, mpk));
    EXPECT_TRUE (line.hasSpeed (19200));
    EXPECT_EQ (hub->end (SIGTERM), 0);
}

// The script was saved as editors on other systems do it. It runs at each login.
TEST (UserChoices, mayComeFromAScriptInLatin1)
{
    support::JackServer server;
    const Instrument keys ("keys", "Cl\xE9s"); // from a program that knows no other encoding
    const Line line;
    const auto expect = [] (const char* when)
    {
        const auto list = tell ({ "-list" }).second;
        EXPECT_THAT (list, testing::ContainsRegex ("Outputs: .*Fl\u00F6te[,\n]")) << when;
        EXPECT_THAT (list, HasSubstr ("Route: \"Cl\u00E9s\" to \"Fl\u00F6te\"\n")) << when;
    };
    for (const bool isFirst : { true, false })
    {
        RunningHub hub (line);
        if (! isFirst)
            expect ("at the next start");
        EXPECT_EQ (tell ({ "-addSerialMIDI", "COM33", "Fl\xF6te", "-addRoute", "Cl\xE9s", "Fl\xF6te" }).first,
                   0);
        expect ("after the script");
        EXPECT_EQ (hub.end (SIGTERM), 0);
    }
}

// The folder of the settings becomes read-only while the hub runs.
TEST (UserChoices, tellWhenTheyCannotBeSaved)
{
    LaunchedProgram hub ({ "unshare", "-m", "sh", "-ec",
                           "mkdir -p ~/full; mount --bind ~/full ~/full; mount -o remount,ro,bind ~/full\n"
                           "(until [ -e ~/now ]; do sleep 0.1; done; mount --bind ~/full ~/.config/Tarv; "
                           "touch ~/done) &\n"
                           "exec "
                               + program + " -verbose" });
    ASSERT_TRUE (hub.waitFor ("All commands: "));
    std::ofstream (home + "/now").put ('\n');
    ASSERT_TRUE (support::waitFor ([] { return std::filesystem::exists (home + "/done"); }));
    EXPECT_EQ (tell ({ "-virtualPorts", "1" }).first, 0);
    EXPECT_TRUE (support::waitFor (
        [] { return tell ({ "-list" }).second.find ("the settings can't be saved in") != std::string::npos; },
        std::chrono::seconds (12)));
    EXPECT_EQ (hub.end (SIGTERM), 0);
}
