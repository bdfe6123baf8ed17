#include "foundation/BIniFile.h"
#include "support/JackServer.h"
#include "support/NetworkHosts.h"

#include <atomic>
#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <iostream>
#include <memory>
#include <sched.h>
#include <set>
#include <sstream>
#include <stdexcept>
#include <string>
#include <sys/mount.h>
#include <thread>
#include <unistd.h>
#include <vector>

// Whole computers in one network, each with the program, a JACK server, and other programs that play there.
using std::chrono::milliseconds;
using std::chrono::seconds;
using std::chrono::steady_clock;
using support::HostProcess;
using support::NetworkHosts;
using Tarv::BString;
using Words = std::vector<std::string>;

namespace
{

const auto program =
    (std::filesystem::read_symlink ("/proc/self/exe").parent_path() / "../KSPlayer").string();

// Another program. It plays the lines that it reads, and prints what it hears. An empty line joins it to the
// virtual ports for the peer.
int runInstrument (const std::string& peer)
{
    support::JackPeer jack ("synth");
    const auto say = [] (const std::string& line) { std::cout << line + "\n" << std::flush; };
    std::atomic<bool> isEnding{ false };
    std::thread listener (
        [&]
        {
            while (! isEnding)
                if (const auto heard = jack.receive (milliseconds (50)); ! heard.empty())
                    say (BString::hexDump (heard.data(), static_cast<int> (heard.size())).c_str());
        });
    std::string line;
    while (std::getline (std::cin, line))
    {
        support::Bytes message;
        for (size_t i = 0; i < line.size(); i += 3)
            message.push_back (static_cast<uint8_t> (std::stoi (line.substr (i, 2), nullptr, 16)));
        if (! message.empty())
            jack.send (message);
        else if (jack.connect ("synth:out", "TarvNet:" + peer + " (play)")
                 && jack.connect ("TarvNet:" + peer, "synth:in"))
            say ("joined");
    }
    isEnding = true;
    listener.join();
    return 0;
}

// One with a JACK server. Its programs run for as long as their objects live.
class Computer
{
public:
    Computer (NetworkHosts& network, int hostNumber) :
        name ("host" + std::to_string (hostNumber)),
        hosts (network),
        number (hostNumber),
        jack (hosts.start (number, runJack))
    {
        std::istringstream words (jack->readLine().value_or ("no JACK server"));
        words >> mounts >> jackName;
    }

    std::unique_ptr<HostProcess> start (Words words) const
    {
        return hosts.start (number,
                            [&]
                            {
                                enter();
                                setsid(); // When a shell ends, the system hangs up on stopped programs of it.
                                words.insert (words.begin(), { program, "-verbose" });
                                std::vector<char*> texts;
                                for (auto& word : words)
                                    texts.push_back (word.data());
                                texts.push_back (nullptr);
                                return execv (texts[0], texts.data());
                            });
    }

    // As users and scripts do while the program runs.
    void command (const Words& words) const { EXPECT_EQ (start (words)->finish(), 0); }

    std::unique_ptr<HostProcess> startInstrument (const std::string& peer) const
    {
        return hosts.start (number,
                            [&]
                            {
                                enter();
                                return runInstrument (peer);
                            });
    }

    // Before the program starts.
    void save (const char* section, const char* key, const char* value) const
    {
        Tarv::BIniFile file;
        file.path = home() + "/.config/Tarv/KSPlayer.tkss";
        file.setString (section, key, value);
        ASSERT_TRUE (file.save());
    }

    const std::string name;

private:
    std::string home() const { return std::string (getenv ("HOME")) + "/" + name; }

    // JACK's servers and clients find each other by files in this folder, and a client's name has to be the
    // only one there. So each computer gets a folder of its own.
    static int runJack()
    {
        if (unshare (CLONE_NEWNS) != 0 || mount ("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0
            || mount ("none", "/dev/shm", "tmpfs", 0, nullptr) != 0)
            return 1;
        const support::JackServer server;
        std::cout << "/proc/" << getpid() << "/ns/mnt " << getenv ("JACK_DEFAULT_SERVER") << std::endl;
        std::string end;
        std::getline (std::cin, end);
        return 0;
    }

    // For a process of this computer.
    void enter() const
    {
        // A sanitizer may have a thread of its own, which stays where it is.
        if (unshare (CLONE_FS) != 0 || setns (open (mounts.c_str(), O_RDONLY | O_CLOEXEC), CLONE_NEWNS) != 0)
            throw std::runtime_error (mounts);
        const auto folder = home();
        std::filesystem::create_directories (folder);
        setenv ("HOME", folder.c_str(), 1);
        setenv ("TMPDIR", folder.c_str(), 1); // for its log file
        setenv ("JACK_DEFAULT_SERVER", jackName.c_str(), 1);
    }

    NetworkHosts& hosts;
    const int number;
    const std::unique_ptr<HostProcess> jack;
    std::string mounts, jackName;
};

// Another program at a computer, joined to a virtual port: that for a peer, or any other.
class Instrument
{
public:
    Instrument (const Computer& computer, const Computer& peer) : Instrument (computer, peer.name) {}

    Instrument (const Computer& computer, const std::string& port) : process (computer.startInstrument (port))
    {
    }

    ~Instrument() { process->finish(); } // A killed one would stop its JACK server for seconds.

    Instrument (const Instrument&) = delete;
    Instrument& operator= (const Instrument&) = delete;

    // Once the ports are there.
    bool join()
    {
        process->writeLine ("");
        return hear ("joined", seconds (20));
    }

    void play (const std::string& message) { process->writeLine (message); }

    bool hear (const std::string& message, milliseconds longest)
    {
        const auto end = steady_clock::now() + longest;
        while (const auto line =
                   process->readLine (std::chrono::ceil<milliseconds> (end - steady_clock::now())))
        {
            if (line->starts_with ("90"))
                sounding.insert (line->substr (3, 2));
            else if (line->starts_with ("80"))
                sounding.erase (line->substr (3, 2));
            if (*line == message)
                return true;
        }
        return false;
    }

    // The next messages; fewer when none comes for so long.
    std::vector<std::string> take (size_t count, milliseconds longest)
    {
        std::vector<std::string> messages;
        while (messages.size() < count)
            if (const auto line = process->readLine (longest))
                messages.push_back (*line);
            else
                break;
        return messages;
    }

    std::set<std::string> sounding; // the notes that it heard begin and not end

private:
    std::unique_ptr<HostProcess> process;
};

// All that a program has written so far, for when something fails.
std::string logOf (HostProcess& process)
{
    while (process.readLine (milliseconds (0)))
        ;
    return process.output() + "\n";
}

// Plays a short note until it arrives: a session may still be on its way.
bool reaches (Instrument& from, Instrument& to)
{
    for (int i = 0; i < 400; ++i)
    {
        from.play ("90 10 40");
        from.play ("80 10 40");
        if (to.hear ("80 10 40", milliseconds (50)))
            return true;
    }
    return false;
}

} // namespace

TEST (PlayTogether, afterTheRightPassword)
{
    if (const auto reason = NetworkHosts::whyMissing(); ! reason.empty())
        GTEST_SKIP() << reason;
    NetworkHosts hosts (2);
    const Computer server (hosts, 0), client (hosts, 1);
    const auto serving = server.start ({ "-netPassword", "secret" });
    const auto connecting = client.start ({});
    ASSERT_TRUE (serving->waitForLine ("MIDIManager started.")) << serving->output();
    ASSERT_TRUE (connecting->waitForLine ("MIDIManager started.")) << connecting->output();

    client.command ({ "-netConnect", server.name });
    ASSERT_TRUE (connecting->waitForLine ("requires password")) << connecting->output();
    client.command ({ "-netSendPassword", "guess" });
    ASSERT_TRUE (connecting->waitForLine ("was incorrect")) << connecting->output();
    client.command ({ "-netSendPassword", "secret" });
    {
        Instrument atServer (server, client), atClient (client, server);
        ASSERT_TRUE (atServer.join() && atClient.join());
        EXPECT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer));
    }
    for (auto* running : { connecting.get(), serving.get() })
    {
        running->send (SIGTERM);
        EXPECT_TRUE (running->waitForLine ("MIDIManager stopped.")) << running->output();
        EXPECT_EQ (running->wait(), 0);
    }
}

// The client has a single port of the server open, and gets it back when both programs start again.
TEST (PlayTogether, throughAPortOfTheOther)
{
    if (const auto reason = NetworkHosts::whyMissing(); ! reason.empty())
        GTEST_SKIP() << reason;
    NetworkHosts hosts (2);
    const Computer server (hosts, 0), client (hosts, 1);
    server.save ("MIDI.virtual", "UserPorts", R"(["Synth"])");
    client.save ("NetMIDI.SubPorts", "Ports", R"([{"Host":"host0","DirectPorts":["Synth Virtual"]}])");
    for (const auto& [serverWords, clientWords] :
         { std::pair<Words, Words>{ { "-netAllowAll" }, { "-netConnect", server.name } }, {} })
    {
        const auto serving = server.start (serverWords), connecting = client.start (clientWords);
        {
            Instrument synth (server, "Synth"), keys (client, "host0:Synth Virtual");
            ASSERT_TRUE (synth.join() && keys.join()) << logOf (*serving) << logOf (*connecting);
            EXPECT_TRUE (reaches (synth, keys) && reaches (keys, synth));
            const std::string sysEx = "F0 7D 01 02 03 F7";
            keys.play (sysEx);
            EXPECT_TRUE (synth.hear (sysEx, seconds (5)));
            synth.play (sysEx);
            EXPECT_TRUE (keys.hear (sysEx, seconds (5)));

            // No note hangs when the client ends.
            keys.play ("90 3C 40");
            EXPECT_TRUE (synth.hear ("90 3C 40", seconds (5)));
            connecting->send (SIGTERM);
            EXPECT_TRUE (synth.hear ("80 3C 40", seconds (5)));
        }
        serving->send (SIGTERM);
        for (auto* running : { connecting.get(), serving.get() })
        {
            EXPECT_TRUE (running->waitForLine ("MIDIManager stopped.")) << running->output();
            EXPECT_EQ (running->wait(), 0);
        }
    }
}

// Two hubs that translate what travels between them: only packets in SysEx do.
TEST (PlayTogether, inUniversalMidiPackets)
{
    if (const auto reason = NetworkHosts::whyMissing(); ! reason.empty())
        GTEST_SKIP() << reason;
    NetworkHosts hosts (2);
    const Computer server (hosts, 0), client (hosts, 1);
    const auto serving = server.start ({ "-netAllowAll" }),
               connecting = client.start ({ "-netConnect", server.name });
    const auto translate = [] (const Computer& computer, const Computer& peer)
    {
        const auto from = "From " + peer.name, to = "To " + peer.name;
        computer.command ({ "-midi2AddProxy", "Net", from, to, "-midi2SetType", "Net", "Myself",
                            "-midi2ForceTranslation", "Net", "-midi2MasterEnableUMP", "-midi2Start" });
    };
    {
        Instrument atServer (server, client), atClient (client, server);
        ASSERT_TRUE (atServer.join() && atClient.join()) << logOf (*serving) << logOf (*connecting);
        ASSERT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer));
        translate (server, client);
        atServer.play ("90 3C 64");
        EXPECT_TRUE (atClient.hear ("F0 7D 14 40 10 3C 00 08 49 24 00 00 F7", seconds (5)));
        translate (client, server);

        std::vector<std::string> played;
        const int count = std::getenv ("TARV_LONG_TEST") != nullptr ? 10000 : 500;
        for (int i = 0; i < count; ++i)
            played.emplace_back (
                BString::format ("%02X %02X %02X", i % 2 == 0 ? 0x91 : 0x81, i / 2 % 128, 1 + i % 127)
                    .c_str());
        std::string sysEx = "F0 01";
        for (int i = 0; i < 4997; ++i)
            sysEx += BString::format (" %02X", i % 128).c_str();
        played.insert (played.begin() + count / 2, sysEx + " F7");
        std::thread player (
            [&]
            {
                for (const auto& message : played)
                    atServer.play (message);
            });
        const auto heard = atClient.take (played.size(), seconds (30));
        player.join();
        EXPECT_EQ (heard.size(), played.size());
        const auto [lost, instead] = std::mismatch (played.begin(), played.end(), heard.begin(), heard.end());
        EXPECT_EQ (lost, played.end())
            << "number " << lost - played.begin() << " of " << played.size() << ", instead of "
            << lost->substr (0, 20) << ": " << (instead == heard.end() ? "nothing" : instead->substr (0, 20))
            << "\n"
            << logOf (*serving) << logOf (*connecting);
    }
    for (auto* running : { connecting.get(), serving.get() })
    {
        running->send (SIGTERM);
        EXPECT_TRUE (running->waitForLine ("MIDIManager stopped.")) << running->output();
        EXPECT_EQ (running->wait(), 0);
    }
}

// Sessions come back by themselves, and no note hangs. This takes minutes, so it runs on request, with the
// three faults side by side:
//
//     for fault in cable killed suspended; do
//         app.PlayTogetherTest --gtest_also_run_disabled_tests --gtest_filter="*/$fault" &
//     done; wait
class PlayAgain : public testing::TestWithParam<std::string>
{
};

TEST_P (PlayAgain, DISABLED_afterEveryFault)
{
    NetworkHosts hosts (2);
    const Computer server (hosts, 0), client (hosts, 1);
    const auto startServer = [&] { return server.start ({ "-netAllowAll" }); };
    auto serving = startServer();
    const auto connecting = client.start ({ "-netConnect", server.name });
    Instrument atServer (server, client), atClient (client, server);
    ASSERT_TRUE (atServer.join() && atClient.join());
    ASSERT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer));

    for (int cycle = 1; cycle <= 10; ++cycle)
    {
        const std::string noteOn = "90 3C 40", noteOff = "80 3C 40";
        atServer.play (noteOn);
        atClient.play (noteOn);
        ASSERT_TRUE (atServer.hear (noteOn, seconds (5)) && atClient.hear (noteOn, seconds (5)));

        if (GetParam() == "cable")
        {
            hosts.pullCable (1);
            EXPECT_TRUE (atServer.hear (noteOff, seconds (40)) && atClient.hear (noteOff, seconds (40)));
            hosts.plugCable (1);
        }
        else if (GetParam() == "killed")
        {
            serving->send (SIGKILL);
            EXPECT_TRUE (atClient.hear (noteOff, seconds (40)));
            atServer.sounding.clear(); // A dead program cannot end them.
            serving = startServer();
        }
        else
        {
            connecting->send (SIGSTOP);
            std::this_thread::sleep_for (seconds (20));
            EXPECT_TRUE (atServer.hear (noteOff, seconds (0)));
            connecting->send (SIGCONT);
        }
        const auto repaired = steady_clock::now();
        ASSERT_TRUE (GetParam() != "killed" || atServer.join());
        ASSERT_TRUE (reaches (atServer, atClient) && reaches (atClient, atServer));
        const std::chrono::duration<double> time = steady_clock::now() - repaired;
        std::cout << GetParam() << " " << cycle << ": back after " << time.count() << " s" << std::endl;
        EXPECT_LT (time.count(), 10);
        EXPECT_TRUE (atServer.sounding.empty() && atClient.sounding.empty());

        // Nobody else reads what they print, and a full pipe would stop them.
        for (auto* running : { serving.get(), connecting.get() })
            while (running->readLine (milliseconds (0)))
                ;
    }
}

INSTANTIATE_TEST_SUITE_P (Session, PlayAgain, testing::Values ("cable", "killed", "suspended"),
                          [] (const auto& fault) { return fault.param; });
