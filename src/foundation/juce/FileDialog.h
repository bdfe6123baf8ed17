#pragma once

#include "foundation/BString.h"

#include <functional>
#include <juce_gui_basics/juce_gui_basics.h>
#include <memory>

// The desktop's file dialogs. Call these functions on the message thread.
namespace Tarv
{

// Opens a dialog and returns at once. Delete the result to close the dialog. `flags` are those of
// juce::FileBrowserComponent. `chosen` gets the files that the user chose; it isn't called if the user
// cancels.
[[nodiscard]] std::unique_ptr<juce::FileChooser>
openFileDialog (const juce::String& title, const juce::File& start, const juce::String& pattern, int flags,
                std::function<void (const juce::Array<juce::File>&)> chosen);

// Lets the user choose a file to open, and waits for the answer. Returns the full path, or an empty text if
// no file was chosen.
//
// `pattern`, such as "*.txt;*.ini", selects which files are shown; an empty one shows all. `description` is
// ignored. The dialog starts in the folder `initialPath`, or with that file. Not used yet.
BString browseForFile (const BString& title, const BString& pattern, const BString& description,
                       const BString& initialPath);

} // namespace Tarv
