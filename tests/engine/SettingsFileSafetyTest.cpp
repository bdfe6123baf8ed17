// ctest: address-only
#include "engine/SettingsFile.h"

#include <chrono>
#include <csignal>
#include <filesystem>
#include <gtest/gtest.h>
#include <iterator>
#include <random>
#include <sys/ptrace.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

// What happens to the settings file if the disk is full, if the program is killed during a save, and if the
// file was truncated.
using namespace Tarv;
namespace fs = std::filesystem;

namespace
{
// Every value contains the number of the save, so that a mixture of two saves is noticed.
void fill (BIniFile& file, int generation)
{
    for (const auto* section : { "MIDI.in", "MIDI.alias", "M2Net.HostAuth.Users" })
        for (int i = 0; i < 30; ++i)
            for (const auto* name : { "André", "Жанна", "🎹 Stage" })
                file.setString (section, BString::format ("%s %d", name, i),
                                BString::format ("Größe 🎚 %d", generation));
}

struct SettingsFileSafety : testing::Test
{
    const fs::path folder = fs::temp_directory_path() / "settings";
    const fs::path path = folder / "hub.tkss";

    SettingsFileSafety()
    {
        fs::remove_all (folder);
        save (0);
    }

    bool save (int generation) const
    {
        Tr::SettingsFile file (path.c_str());
        file.load();
        return save (file, generation);
    }

    static bool save (Tr::SettingsFile& file, int generation)
    {
        BIniFile settings;
        fill (settings, generation);
        file.write (settings);
        return file.finish();
    }

    // Returns the number of the save that the file contains, or -1 if it isn't exactly one save.
    int loadGeneration() const
    {
        BIniFile loaded;
        loaded.path = path.c_str();
        if (! loaded.loadFile())
            return -1;
        const auto value = loaded.getString ("MIDI.in", "André 0");
        const int generation = value.substring (value.lastIndexOfChar (' ')).toInt();

        BIniFile expected;
        fill (expected, generation);
        BStringList lines, expectedLines;
        loaded.toLines (lines);
        expected.toLines (expectedLines);
        return lines.join() == expectedLines.join() ? generation : -1;
    }

    int countFiles() const { return static_cast<int> (std::distance (fs::directory_iterator (folder), {})); }
};
} // namespace

TEST_F (SettingsFileSafety, FullDiskKeepsTheOldFile)
{
    const auto size = fs::file_size (path);
    rlimit old{};
    getrlimit (RLIMIT_FSIZE, &old);
    const auto oldHandler = std::signal (SIGXFSZ, SIG_IGN);
    for (const rlim_t room : { rlim_t (0), rlim_t (1), rlim_t (4096), rlim_t (size / 2), rlim_t (size - 1) })
    {
        const rlimit full{ room, old.rlim_max };
        setrlimit (RLIMIT_FSIZE, &full);
        const bool saved = save (1);
        setrlimit (RLIMIT_FSIZE, &old);

        EXPECT_FALSE (saved) << room;
        EXPECT_EQ (loadGeneration(), 0) << room;
        EXPECT_EQ (countFiles(), 2) << room;
    }
    std::signal (SIGXFSZ, oldHandler);
    EXPECT_TRUE (save (2));
    EXPECT_EQ (loadGeneration(), 2);
}

// A process changes files only by system calls. So a kill can only leave behind what the file contains before
// or after one of them.
TEST_F (SettingsFileSafety, FileIsWholeAtAnyMomentOfASave)
{
    const pid_t child = fork();
    if (child == 0)
    {
        if (ptrace (PTRACE_TRACEME, 0, nullptr, nullptr) != 0)
            _exit (2);
        raise (SIGSTOP);
        _exit (save (1) ? 0 : 1);
    }

    int status = 0, stops = 0, generation = 0;
    pid_t thread = waitpid (child, &status, 0);
    ptrace (PTRACE_SETOPTIONS, child, nullptr, PTRACE_O_TRACECLONE);
    for (; thread != child || WIFSTOPPED (status); thread = waitpid (-1, &status, __WALL))
    {
        if (! WIFSTOPPED (status))
            continue;
        const int now = loadGeneration();
        EXPECT_GE (now, generation) << "at stop " << stops;
        generation = now;
        ++stops;
        ptrace (PTRACE_SYSCALL, thread, nullptr, nullptr);
    }
    if (stops == 0)
        GTEST_SKIP() << "This system lets no process trace its child.";
    EXPECT_TRUE (WIFEXITED (status) && WEXITSTATUS (status) == 0);
    EXPECT_EQ (generation, 1);
    EXPECT_GT (stops, 20);
}

TEST_F (SettingsFileSafety, KillAtRandomMoments)
{
    std::mt19937 random (std::random_device{}());
    int last = 0;
    for (int round = 0; round < 15; ++round)
    {
        int ready[2];
        ASSERT_EQ (pipe (ready), 0);
        const pid_t child = fork();
        if (child == 0)
        {
            Tr::SettingsFile file (path.c_str());
            file.load();
            for (int generation = last + 1;; ++generation)
            {
                save (file, generation);
                [[maybe_unused]] const auto written = write (ready[1], "", 1);
            }
        }

        close (ready[1]);
        char byte = 0;
        EXPECT_EQ (::read (ready[0], &byte, 1), 1);
        std::this_thread::sleep_for (std::chrono::microseconds (random() % 20000));
        kill (child, SIGKILL);
        waitpid (child, nullptr, 0);
        close (ready[0]);

        const int generation = loadGeneration();
        ASSERT_GT (generation, last);
        last = generation;
    }
    Tr::SettingsFile (path.c_str()).load();
    EXPECT_EQ (countFiles(), 2) << "Nothing stays beside file and copy.";
}
