#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// The places of the program's files. Pass another `separator` than "/" only for paths of another system.

// The folder "Tarv" in the user's application data, and the one in the data that all users share. They may
// not exist.
BString getAppDataFolder (char separator = '/');
BString getCommonAppDataFolder (char separator = '/');

// Replaces "%APPDATA%", "%USERDOCS%" and similar placeholders. Then turns the other kind of slash into the
// separator, and each pair of separators into one.
BString expandPathPlaceholders (const BString& path, char separator = '/');

// Returns the path of a file that belongs to the program, such as its settings. `suffix` is, for example,
// ".ini". If there is a file beside the program with the program's name and this suffix, it is returned.
// Otherwise the file is in the user's application data, and may not exist. Its name is `fileName`, or the
// program's name if that is empty.
BString findProgramCompanionFile (const BString& suffix, const BString& fileName = {});

} // namespace Tarv
