#pragma once

namespace Tarv
{
class BIniFile;
}

// The settings file at `file.path`. Beside it stands a backup, the file as it was before the last change.
namespace Tr
{

// Falls back to the backup when the file can't be read or holds nothing. False when that fails too.
bool loadSettingsFile (Tarv::BIniFile& file);

// Writes only what differs from the file. A damaged file never takes the place of the backup.
bool saveSettingsFile (Tarv::BIniFile& file);

} // namespace Tr
