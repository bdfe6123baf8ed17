#include "foundation/system/Autostart.h"

#include "foundation/BStringList.h"
#include "foundation/Files.h"
#include "foundation/Paths.h"
#include "platform/system.h"

#include <filesystem>

namespace Tarv
{

bool createStartupShortcut (const BString& name, const BString& program, const BString& arguments)
{
    BStringList split;
    split.splitCommandLine (arguments);
    std::vector<std::string> words;
    for (const auto& word : split.list)
        words.emplace_back (word.c_str());

    return platform::writeStartupEntry (platform::startupEntryPath (name.c_str(), false), name.c_str(),
                                        program.c_str(), words, parentDirectory (program).c_str());
}

bool hasStartupShortcut (const BString& name)
{
    return fileExists (platform::startupEntryPath (name.c_str(), false))
           || fileExists (platform::startupEntryPath (name.c_str(), true));
}

bool removeStartupShortcut (const BString& name)
{
    for (const bool allUsers : { false, true })
    {
        const auto path = platform::startupEntryPath (name.c_str(), allUsers);
        std::error_code error;
        if (fileExists (path))
            std::filesystem::remove (path, error);
    }
    return ! hasStartupShortcut (name);
}

bool removeAutostartEntries (const BString& programName)
{
    auto name = programName;
    return removeStartupShortcut (stripReleaseStage (name));
}

BString stripReleaseStage (BString& programName)
{
    for (const char* stage : { " Demo ", " Demo", " Alpha ", " Alpha", " Beta ", " Beta", " RC ", " RC" })
        programName = programName.replaceAll (stage, " ", true).trim();
    return programName;
}

} // namespace Tarv
