#include "foundation/system/SystemPaths.h"

#include "foundation/Files.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

using namespace Tarv;

TEST (SystemPaths, placeholdersAndSeparators)
{
    setenv ("HOME", "/home/ann", 1);
    const auto resources = std::filesystem::path (getModulePath().c_str()).parent_path().string();

    struct Case
    {
        const char* path;
        char separator;
        std::string expanded;
    };

    for (const auto& [path, separator, expanded] : {
             Case{ "%APPDATA%/a\\b/c", '/', "/home/ann/.config/Tarv/a/b/c" },
             { "%APPDATA%/a\\b/c", '\\', "\\home\\ann\\.config\\Tarv\\a\\b\\c" },
             { "%COMMONAPPDATA%|%INSTALL_FILES_DIR%", '/', "/usr/local/share/Tarv|/usr/local/share/Tarv" },
             { "%RESOURCES%/icons", '/', resources + "/icons" },
             { "%USERDOCS%|%USERHOME%|%USERDOCS%", '/',
               "/home/ann/Documents|/home/ann/Documents|/home/ann/Documents" },
             { "%appdata%/x", '/', "%appdata%/x" },
             { "C:/dir\\\\file", '\\', "C:\\dir\\file" },
             { "\\\\server/share", '\\', "\\server\\share" },
             { "//a///b", '/', "/a//b" },
             { "", '/', "" },
         })
        EXPECT_EQ (expandPathPlaceholders (path, separator), BString (expanded)) << path;
}

TEST (SystemPaths, aFileBesideTheProgramWins)
{
    const std::string home = std::filesystem::temp_directory_path();
    setenv ("HOME", home.c_str(), 1);
    const auto inUserData = [&] (const char* name) { return BString (home + "/.config/Tarv/") + name; };
    const auto program = std::filesystem::path (getModulePath().c_str()).replace_extension();

    const auto suffix = ".companion" + std::to_string (std::rand());
    EXPECT_EQ (findProgramCompanionFile (suffix, "Other.exe"), inUserData ("Other") + BString (suffix));
    EXPECT_EQ (findProgramCompanionFile (suffix, "/a.b/Other"), inUserData ("Other") + BString (suffix));
    EXPECT_EQ (findProgramCompanionFile (suffix), inUserData (program.filename().c_str()) + BString (suffix));

    const auto beside = program.string() + suffix;
    std::filesystem::create_directory (beside);
    EXPECT_EQ (findProgramCompanionFile (suffix, "Other"), inUserData ("Other") + BString (suffix));
    std::filesystem::remove (beside);
    std::ofstream (beside) << "settings";
    EXPECT_EQ (findProgramCompanionFile (suffix, "Other"), BString (beside));
    std::filesystem::remove (beside);
}
