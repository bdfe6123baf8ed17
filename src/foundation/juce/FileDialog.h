#pragma once

#include "foundation/BString.h"

#include <functional>
#include <juce_gui_basics/juce_gui_basics.h>
#include <memory>

// The desktop's dialogs for files. On the message thread only.
namespace Tarv
{

// Opens one and returns at once; whoever deletes the result closes it. The flags are those of
// juce::FileBrowserComponent. The function gets what the user chose, and is not called when he cancels.
[[nodiscard]] std::unique_ptr<juce::FileChooser>
openFileDialog (const juce::String& title, const juce::File& start, const juce::String& pattern, int flags,
                std::function<void (const juce::Array<juce::File>&)> chosen);

// Lets the user choose a file to open, and waits for it. The full path, or empty when nothing was chosen.
//
// The pattern, such as "*.txt;*.ini", limits what is shown; empty shows everything. Its description is for
// desktops whose dialogs show one. The dialog starts in the folder, or with the file, of the initial path.
// Nothing calls this yet.
BString browseForFile (const BString& title, const BString& pattern, const BString& description,
                       const BString& initialPath);

} // namespace Tarv
