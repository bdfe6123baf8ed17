#include "engine/SettingsFile.h"

#include "foundation/BIniFile.h"
#include "foundation/ErrorMessageCallback.h"
#include "foundation/Files.h"

#include <filesystem>
#include <string_view>
#include <system_error>

namespace Tr
{

using Tarv::BIniFile;
using Tarv::BString;

static BString backupOf (const BString& path)
{
    return path + ".bak";
}

static bool loadFrom (const BString& path, BIniFile& file)
{
    file.path = path;
    return file.loadFile() && ! file.isEmpty();
}

bool loadSettingsFile (BIniFile& file)
{
    const auto path = file.path;
    if (loadFrom (path, file))
        return true;

    const bool isRestored = loadFrom (backupOf (path), file);
    file.path = path;
    if (isRestored)
        Tarv::logWarning ("The settings file can't be read; its backup is used: %s", backupOf (path).c_str());
    else if (Tarv::fileExists (path))
        Tarv::logError ("The settings file can't be read: %s", path.c_str());
    return isRestored;
}

static bool holdsText (const BString& path, const BString& text)
{
    int size = 0;
    const auto bytes = Tarv::readFileToBuffer (path, &size);
    return bytes != nullptr
           && std::string_view (reinterpret_cast<const char*> (bytes.get()), static_cast<size_t> (size))
                  == text.view();
}

static bool rename (const BString& from, const BString& to)
{
    std::error_code error;
    std::filesystem::rename (from.c_str(), to.c_str(), error);
    return ! error;
}

bool saveSettingsFile (BIniFile& file)
{
    Tarv::BStringList lines;
    file.toLines (lines);
    if (holdsText (file.path, lines.join()))
        return true;

    BIniFile old;
    const bool isKept = loadFrom (file.path, old) && rename (file.path, backupOf (file.path));
    if (file.save())
        return true;

    if (isKept)
        rename (backupOf (file.path), file.path);
    Tarv::logError ("The settings can't be written to %s", file.path.c_str());
    return false;
}

} // namespace Tr
