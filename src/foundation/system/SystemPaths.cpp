#include "foundation/system/SystemPaths.h"

#include "foundation/Files.h"
#include "foundation/Paths.h"
#include "foundation/ProductName.h"
#include "platform/system.h"

namespace Tarv
{

static BString folderOfMaker (platform::Folder parent, char separator)
{
    return BString (platform::folder (parent)) + separator + "Tarv";
}

BString getAppDataFolder (char separator)
{
    return folderOfMaker (platform::Folder::settings, separator);
}

BString getCommonAppDataFolder (char separator)
{
    return folderOfMaker (platform::Folder::allUsers, separator);
}

BString expandPathPlaceholders (const BString& path, char separator)
{
    const auto documents = [] { return BString (platform::folder (platform::Folder::documents)); };
    const auto common = [=] { return getCommonAppDataFolder (separator); };

    auto expanded = path;
    const auto replace = [&] (const char* placeholder, const auto& getReplacement)
    {
        if (expanded.indexOf (placeholder) >= 0)
            expanded = expanded.replaceAll (placeholder, getReplacement());
    };
    replace ("%APPDATA%", [=] { return getAppDataFolder (separator); });
    replace ("%COMMONAPPDATA%", common);
    replace ("%INSTALL_FILES_DIR%", common);
    replace ("%RESOURCES%", [] { return parentDirectory (getModulePath()); });
    replace ("%USERDOCS%", documents);
    replace ("%USERHOME%", documents);

    const BString one (std::string (1, separator)), two (std::string (2, separator));
    return expanded.replaceAll (separator == '/' ? "\\" : "/", one).replaceAll (two, one);
}

BString findProgramCompanionFile (const BString& suffix, const BString& fileName)
{
    const auto program = getModulePath();
    if (! program.isEmpty())
    {
        const auto beside = program.withoutSuffix (fileExtension (program)) + suffix;
        if (fileExists (beside))
            return beside;
    }

    auto name = fileBaseName (fileName.isEmpty() ? program : fileName);
    if (name.isEmpty())
        name = productName;
    return getAppDataFolder() + "/" + name + suffix;
}

} // namespace Tarv
