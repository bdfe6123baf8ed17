#include "engine/SettingsFile.h"

#include "foundation/BIniFile.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <string>
#include <vector>

using Tarv::BIniFile;

namespace
{

const auto path = (std::filesystem::temp_directory_path() / "folder" / "hub.tkss").string();
const auto backup = path + ".bak";

std::string read (const std::string& name)
{
    std::ifstream file (name, std::ios::binary);
    return { std::istreambuf_iterator<char> (file), {} };
}

bool save (const char* value)
{
    BIniFile file;
    file.path = path;
    file.setString ("Section", "Key", value);
    return Tr::saveSettingsFile (file);
}

std::string load()
{
    BIniFile file;
    file.path = path;
    const bool isLoaded = Tr::loadSettingsFile (file);
    EXPECT_EQ (file.path, path);
    return isLoaded ? file.getString ("Section", "Key").c_str() : "nothing";
}

} // namespace

TEST (SettingsFile, loseOnlyTheLastChangeWhenTheyAreDamaged)
{
    EXPECT_EQ (load(), "nothing");
    const std::vector<std::string> damages = { "",     std::string (100, '\0'),      "<xml/>", "{\"a\": 1}",
                                               "text", "[Section]\nno equals sign\n" };
    for (const auto& damage : damages)
    {
        std::filesystem::remove (backup);
        ASSERT_TRUE (save ("1") && save ("2"));
        EXPECT_EQ (load(), "2");

        std::ofstream (path, std::ios::binary) << damage;
        EXPECT_EQ (load(), "1") << damage;

        // The damaged file doesn't become the backup.
        EXPECT_TRUE (save ("3"));
        EXPECT_EQ (load(), "3");
        std::filesystem::remove (path);
        EXPECT_EQ (load(), "1") << damage;
        std::ofstream (backup, std::ios::binary) << damage;
        EXPECT_EQ (load(), "nothing") << damage;
    }
}

TEST (SettingsFile, staysAsItIsWithoutAChangeAndWhenItCantBeWritten)
{
    ASSERT_TRUE (save ("1") && save ("2") && save ("2"));
    EXPECT_EQ (read (backup), "[Section]\nKey=1\n\n");

    // No new file can be made beside it: its name would be too long.
    BIniFile file;
    file.path = (std::filesystem::temp_directory_path() / std::string (250, 'x')).c_str();
    std::ofstream (file.path.c_str()) << "[Section]\nKey=1\n\n";
    file.setString ("Section", "Key", "2");
    EXPECT_FALSE (Tr::saveSettingsFile (file));
    EXPECT_EQ (read (file.path.c_str()), "[Section]\nKey=1\n\n");
}
