#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

namespace tested
{

// The program under test, and its settings file in the home folder of the test.
inline const auto program =
    (std::filesystem::read_symlink ("/proc/self/exe").parent_path() / "../KSPlayer").string();
inline const auto settingsPath = std::string (getenv ("HOME")) + "/.config/Tarv/KSPlayer.tkss";

} // namespace tested
