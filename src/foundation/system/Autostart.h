#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// Starting a program when its user logs in.

// `arguments` is a command line. True only when the entry was written.
bool createStartupShortcut (const BString& name, const BString& program, const BString& arguments);

// When the program of the user's entry is gone, the entry starts this one from now on, with the words that it
// has.
void renewStartupShortcut (const BString& name, const BString& program);

// The user's entry or the one for all users.
bool hasStartupShortcut (const BString& name);

// True when no entry of that name is left, neither the user's nor the one for all users.
bool removeStartupShortcut (const BString& name);

// Removes every way in which the program may have been set to start. True when none is left.
bool removeAutostartEntries (const BString& programName);

// Takes "Demo", "Alpha", "Beta" and "RC" out of the program's name, in place, and returns the result.
BString stripReleaseStage (BString& programName);

} // namespace Tarv
