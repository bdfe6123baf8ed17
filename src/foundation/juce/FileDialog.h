#pragma once

#include "foundation/BString.h"

namespace Tarv
{

// Lets the user choose a file to open, and waits for it: on the message thread only. The full path, or empty
// when nothing was chosen.
//
// The pattern, such as "*.txt;*.ini", limits what is shown; empty shows everything. Its description is for
// desktops whose dialogs show one. The dialog starts in the folder, or with the file, of the initial path.
// Nothing calls this yet.
BString browseForFile (const BString& title, const BString& pattern, const BString& description,
                       const BString& initialPath);

} // namespace Tarv
