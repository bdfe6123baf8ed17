#pragma once

#include "app/Program.h"
#include "foundation/BIniFile.h"
#include "support/JackServer.h"
#include "support/NetworkHosts.h"

#include <atomic>
#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <functional>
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
#include <utility>
#include <vector>

// Whole computers in one network, each with the program, a JACK server, and other programs that play MIDI
// there.
namespace support
{

using tested::program;

using TypedCommands = std::vector<std::string>;

// Plays another program that uses MIDI. Reads messages from the standard input, one on each line, and sends
// them. Prints those that it receives. An empty line connects it to the virtual ports for `peer`. If `device`
// isn't empty, it is a MIDI device of this name instead, which the hub opens by itself.
inline int runInstrument (const std::string& peer, const std::string& device = {})
{
    const auto isDevice = ! device.empty();
    // Unique, because a computer may have several.
    const auto name = isDevice ? device : "synth" + std::to_string (getpid());
    support::JackPeer jack (
        name, isDevice ? support::JackPeer::Kind::hardware : support::JackPeer::Kind::program, device);
    const auto say = [] (const std::string& line) { std::cout << line + "\n" << std::flush; };
    std::atomic<bool> isEnding{ false };
    std::thread listener (
        [&]
        {
            support::Bytes heard; // a long SysEx comes in pieces
            while (! isEnding)
            {
                const auto piece = jack.receive (std::chrono::milliseconds (50));
                heard.insert (heard.end(), piece.begin(), piece.end());
                if (heard.empty() || (heard[0] == 0xF0 && heard.back() != 0xF7))
                    continue;
                say (Tarv::BString::hexDump (heard.data(), static_cast<int> (heard.size())).c_str());
                heard.clear();
            }
        });
    std::cin.tie (nullptr); // otherwise it would stop playing while its output isn't read
    std::string line;
    while (std::getline (std::cin, line))
    {
        support::Bytes message;
        for (size_t i = 0; i < line.size(); i += 3)
            message.push_back (static_cast<uint8_t> (std::stoi (line.substr (i, 2), nullptr, 16)));
        constexpr size_t longestPiece = 2000;
        for (size_t at = 0; at < message.size(); at += longestPiece)
            jack.send (
                { message.begin() + static_cast<long> (at),
                  message.begin() + static_cast<long> (std::min (at + longestPiece, message.size())) });
        if (! message.empty())
            continue;
        if (jack.connect (name + ":out", "TarvNet:" + peer + " (play)")
            && jack.connect ("TarvNet:" + peer, name + ":in"))
            say ("joined");
    }
    isEnding = true;
    listener.join();
    return 0;
}

// A computer with a JACK server. Its programs run for as long as their objects live.
class Computer
{
public:
    // `patience` and `framesInAPeriod` are for its JackServer.
    Computer (NetworkHosts& network, int hostNumber, std::chrono::seconds patience = std::chrono::seconds (5),
              unsigned framesInAPeriod = 1024) :
        name ("host" + std::to_string (hostNumber)),
        hosts (network),
        number (hostNumber),
        jack (hosts.start (number, [=] { return runJack (patience, framesInAPeriod); }))
    {
        std::istringstream words (jack->readLine().value_or ("no JACK server"));
        words >> mounts >> jackName;
    }

    std::unique_ptr<HostProcess> start (TypedCommands words) const
    {
        return hosts.start (number,
                            [&]
                            {
                                enter();
                                // When a shell ends, the system sends SIGHUP to the stopped programs of its
                                // session. So the hub gets a session of its own, with the same priority as
                                // the test's session (see tests/support/prompt).
                                std::string session, nice, order;
                                std::ifstream ("/proc/self/autogroup") >> session >> nice >> order;
                                setsid();
                                std::ofstream ("/proc/self/autogroup") << order;
                                words.insert (words.begin(), { program, "-verbose" });
                                std::vector<char*> texts;
                                for (auto& word : words)
                                    texts.push_back (word.data());
                                texts.push_back (nullptr);
                                return execv (texts[0], texts.data());
                            });
    }

    // Starts the program once more to give commands to the running hub, as users and scripts do.
    void command (const TypedCommands& words) const { EXPECT_EQ (start (words)->finish(), 0); }

    // Runs a function of the test as another program.
    std::unique_ptr<HostProcess> run (const std::function<int()>& function) const
    {
        return hosts.start (number,
                            [&]
                            {
                                enter();
                                return function();
                            });
    }

    std::unique_ptr<HostProcess> startInstrument (const std::string& peer,
                                                  const std::string& device = {}) const
    {
        return run ([&] { return runInstrument (peer, device); });
    }

    // Writes a setting. Call this before the program starts.
    void save (const char* section, const char* key, const char* value) const
    {
        Tarv::BIniFile file;
        file.path = settingsPath().c_str();
        if (std::filesystem::exists (file.path.c_str()))
            file.loadFile();
        file.setString (section, key, value);
        ASSERT_TRUE (file.save());
    }

    std::string savedSettings() const
    {
        std::stringstream saved;
        saved << std::ifstream (settingsPath()).rdbuf();
        return saved.str();
    }

    // Waits up to 10 s for the text in the settings file, which the program writes every few seconds.
    bool hasSaved (const std::string& text) const
    {
        for (int i = 0; i < 200; ++i, std::this_thread::sleep_for (std::chrono::milliseconds (50)))
            if (savedSettings().find (text) != std::string::npos)
                return true;
        return false;
    }

    const std::string name;

private:
    std::string settingsPath() const { return home() + "/.config/Tarv/KSPlayer.tkss"; }

    // Each test has its own computers, so the folder is named after the test too.
    std::string home() const
    {
        const auto* test = testing::UnitTest::GetInstance()->current_test_info();
        return std::string (getenv ("HOME")) + "/" + test->test_suite_name() + "/" + test->name() + "/"
               + name;
    }

    // JACK's servers and clients find each other by files in /dev/shm, where each client's name must be
    // unique. So each computer gets a /dev/shm of its own.
    static int runJack (std::chrono::seconds patience, unsigned framesInAPeriod)
    {
        if (unshare (CLONE_NEWNS) != 0 || mount ("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0
            || mount ("none", "/dev/shm", "tmpfs", 0, nullptr) != 0)
            return 1;
        support::JackServer server (support::JackServer::Start::later, patience);
        server.start (framesInAPeriod);
        std::cout << "/proc/" << getpid() << "/ns/mnt " << getenv ("JACK_DEFAULT_SERVER") << std::endl;
        std::string end;
        std::getline (std::cin, end);
        return 0;
    }

    // Moves the calling process to this computer.
    void enter() const
    {
        // Without `unshare`, setns would fail if a sanitizer has a thread of its own. That thread doesn't
        // move.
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

// Another program on a computer. It connects to a virtual port: the one for a peer, or any other.
class Instrument
{
public:
    Instrument (const Computer& computer, const Computer& peer) : Instrument (computer, peer.name) {}

    Instrument (const Computer& computer, const std::string& port) : process (computer.startInstrument (port))
    {
    }

    Instrument (const Computer& computer, const std::string& port, const std::string& device) :
        process (computer.startInstrument (port, device))
    {
    }

    ~Instrument() { process->finish(); } // not killed, because that would stop its JACK server for seconds

    Instrument (const Instrument&) = delete;
    Instrument& operator= (const Instrument&) = delete;

    // Connects the program to the ports once they exist.
    bool join()
    {
        process->writeLine ("");
        return hear ("joined", std::chrono::seconds (20));
    }

    void kill() { process->send (SIGKILL); } // call this only if its JACK server ends too

    void play (const std::string& message) { process->writeLine (message); }

    bool hear (const std::string& message, std::chrono::milliseconds longest)
    {
        const auto end = std::chrono::steady_clock::now() + longest;
        while (const auto line = hearNext (
                   std::chrono::ceil<std::chrono::milliseconds> (end - std::chrono::steady_clock::now())))
            if (*line == message)
                return true;
        return false;
    }

    // Waits until nothing more comes, then returns whether all notes have ended. On a busy computer it can
    // take a while until a note ends.
    bool isSilent()
    {
        while (hearNext (std::chrono::milliseconds (sounding.empty() ? 100 : 5000)))
            ;
        return sounding.empty();
    }

    // Returns the next messages, or fewer if none comes for `longest`.
    std::vector<std::string> take (size_t count, std::chrono::milliseconds longest)
    {
        std::vector<std::string> messages;
        while (messages.size() < count)
            if (const auto line = hearNext (longest))
                messages.push_back (*line);
            else
                break;
        return messages;
    }

    const std::string& story() const { return process->output(); } // all that it has received

    std::set<std::string> sounding; // received notes that have begun and not ended

private:
    std::optional<std::string> hearNext (std::chrono::milliseconds longest)
    {
        auto line = process->readLine (longest);
        if (line && line->starts_with ("90"))
            sounding.insert (line->substr (3, 2));
        else if (line && line->starts_with ("80"))
            sounding.erase (line->substr (3, 2));
        return line;
    }

    std::unique_ptr<HostProcess> process;
};

// A MIDI device that is plugged into a computer.
class Keyboard : public Instrument
{
public:
    Keyboard (const Computer& computer, const std::string& name) : Instrument (computer, std::string(), name)
    {
    }
};

// Repeats a short note until it arrives, because a session may still be starting. Earlier messages arrive
// first, which can take long on a busy computer. So each call uses another note, and returns false only if
// nothing at all arrives for 20 s.
inline bool reaches (Instrument& from, Instrument& to)
{
    static int calls = 0;
    const std::string note = Tarv::BString::format ("0 10 %02X", ++calls % 0x3F + 1).c_str();
    size_t heard = 0;
    for (int silence = 0; silence < 400; ++silence)
    {
        from.play ("9" + note);
        from.play ("8" + note);
        if (to.hear ("8" + note, std::chrono::milliseconds (50)))
            return true;
        if (std::exchange (heard, to.story().size()) != heard)
            silence = 0;
    }
    return false;
}

// Whether other programs on the two computers hear each other.
inline bool playTogether (const Computer& one, const Computer& other)
{
    Instrument keys (one, other), synth (other, one);
    return keys.join() && synth.join() && reaches (keys, synth) && reaches (synth, keys);
}

// Returns everything that the hub has printed so far. This also empties the pipe, because the hub drops lines
// while the pipe is full.
inline std::string storyOf (HostProcess& hub)
{
    while (hub.readLine (std::chrono::milliseconds (100)))
        ;
    return hub.output();
}

// Returns what follows the last occurrence of the text, up to the next space, ".", "/" or line end.
inline std::string valueBehind (const std::string& output, const std::string& text)
{
    const auto start = output.rfind (text);
    if (start == std::string::npos)
        return {};
    const auto rest = output.substr (start + text.size());
    return rest.substr (0, rest.find_first_of (" ./\n"));
}

// One of the protocols by which two hubs connect, and the commands for it.
struct Protocol
{
    const char *name, *found; // `found`: what the client prints when it finds "host0"
    const char* connect;
    TypedCommands open; // make the server discoverable and have it accept all peers
    const char* askAgain;
};

inline const std::vector<Protocol> protocols = {
    { "own protocol", "device 'host0' discovered", "-netConnect", { "-netAllowAll" }, "-netNotAllowAll" },
    { "Network MIDI 2.0",
      "Network MIDI 2.0 Client: device 'host0' discovered",
      "-nm2cConnect",
      { "-nm2hAllowAll" },
      "-nm2hNotAllowAll" },
    { "RTP-MIDI",
      "RTP-MIDI Client: device 'host0' discovered",
      "-rtpcConnect",
      { "-rtphEnableDiscoverable", "-rtphAllowAll" },
      "-rtphNotAllowAll" },
};

// For tests with whole computers.
class ComputersTest : public testing::Test
{
protected:
    static std::unique_ptr<HostProcess> startHub (const Computer& computer,
                                                  const TypedCommands& hubWords = {})
    {
        auto hub = computer.start (hubWords);
        EXPECT_TRUE (hub->waitForLine ("MIDIManager started.")) << hub->output();
        return hub;
    }

    // Ends the hub and reads its last messages too.
    static void end (HostProcess& hub)
    {
        storyOf (hub);
        hub.send (SIGTERM);
        EXPECT_TRUE (hub.waitForLine ("MIDIManager stopped.")) << hub.output();
        EXPECT_EQ (hub.wait(), 0);
    }

    static bool tells (HostProcess& hub, const std::string& line)
    {
        const bool isTold = hub.waitForLine (line, std::chrono::seconds (40));
        EXPECT_TRUE (isTold) << line << "\n" << hub.output();
        return isTold;
    }

    // Returns what "-list" prints now.
    static std::string list (const Computer& computer)
    {
        const auto asking = computer.start ({ "-list" });
        asking->finish();
        while (asking->readLine())
            ;
        return asking->output();
    }

    static bool lists (const Computer& computer, const std::string& text,
                       std::chrono::seconds longest = std::chrono::seconds (20))
    {
        const auto end = std::chrono::steady_clock::now() + longest;
        std::string last;
        while (std::chrono::steady_clock::now() < end)
            if ((last = list (computer)).find (text) != std::string::npos)
                return true;
        ADD_FAILURE() << text << "\n" << last;
        return false;
    }

    // Returns the command that a line shows after the text `before`, without the name of the program.
    static TypedCommands wordsBehind (const std::string& text, const std::string& before)
    {
        const auto start = text.find (before);
        if (start == std::string::npos)
            return {};
        const auto line = text.substr (start + before.size());
        std::istringstream words (line.substr (0, line.find_first_of ("(\n")));
        TypedCommands found;
        for (std::string word; words >> word;)
            found.push_back (word);
        found.erase (found.begin());
        return found;
    }

    static void expectWithin (std::chrono::seconds longest, const std::string& what,
                              const std::function<bool()>& plays)
    {
        const auto begin = std::chrono::steady_clock::now();
        EXPECT_TRUE (plays()) << what;
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - begin;
        std::cout << what << ": " << time.count() << " s" << std::endl;
        EXPECT_LT (time, longest) << what;
    }

    // The line of each peer begins with its name in quotes.
    static size_t countPeers (const Computer& computer) { return count ("\n" + list (computer), "\n\""); }

    static size_t count (const std::string& text, const std::string& part)
    {
        size_t found = 0;
        for (auto at = text.find (part); at != std::string::npos; at = text.find (part, at + 1))
            ++found;
        return found;
    }
};

} // namespace support
