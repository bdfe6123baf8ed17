#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// Where the program's files live. The separator is "/" unless a path of another system is at hand.

// "Tarv" among the user's application data, and among those that all users share. They may not exist.
BString getAppDataFolder (char separator = '/');
BString getCommonAppDataFolder (char separator = '/');

// Replaces "%APPDATA%", "%USERDOCS%" and the like, then turns the other kind of slash into the separator
// and each pair of separators into one.
BString expandPathPlaceholders (const BString& path, char separator = '/');

// A file that belongs to the program, such as its settings. `suffix` is for example ".ini". A file
// beside the program that is named like it wins. Otherwise the file lives in the user's application
// data under `fileName`, or under the program's name when that is empty; it may not exist.
BString findProgramCompanionFile (const BString& suffix, const BString& fileName = {});

} // namespace Tarv
