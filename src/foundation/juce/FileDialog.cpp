#include "foundation/juce/FileDialog.h"

#include "foundation/juce/JuceText.h"

#include <filesystem>
#include <system_error>
#include <utility>

namespace Tarv
{
namespace
{

// Restores the program's current folder. JUCE changes to the folder in which the dialog starts. If the
// program stayed there, a USB stick with that folder couldn't be removed.
class FolderOfProgram
{
public:
    FolderOfProgram() : folder (std::filesystem::current_path (error)) {}

    ~FolderOfProgram() { std::filesystem::current_path (folder, error); }

    FolderOfProgram (const FolderOfProgram&) = delete;
    FolderOfProgram& operator= (const FolderOfProgram&) = delete;

private:
    std::error_code error; // ignored, because nothing can be done about it
    const std::filesystem::path folder;
};

// If the desktop has no file dialog, JUCE opens its own. That window would keep the keyboard focus, and no
// key would reach its parts. This passes the focus to the list of files, or to the field for the name of a
// new file.
void passKeyboardOn (juce::FileChooserDialogBox& dialog, bool isSaving)
{
    dialog.setWantsKeyboardFocus (false);
    for (auto* part : juce::KeyboardFocusTraverser().getAllComponents (&dialog))
        if (isSaving ? dynamic_cast<juce::TextEditor*> (part) != nullptr
                     : dynamic_cast<juce::ListBox*> (part) != nullptr)
            part->setExplicitFocusOrder (1);
    dialog.grabKeyboardFocus(); // goes to the first part now
}

} // namespace

std::unique_ptr<juce::FileChooser>
openFileDialog (const juce::String& title, const juce::File& start, const juce::String& pattern, int flags,
                std::function<void (const juce::Array<juce::File>&)> chosen)
{
    const FolderOfProgram folder;
    auto dialog = std::make_unique<juce::FileChooser> (title, start, pattern);
    dialog->launchAsync (flags,
                         [chosen = std::move (chosen)] (const juce::FileChooser& answered)
                         {
                             if (const auto files = answered.getResults(); ! files.isEmpty())
                                 chosen (files);
                         });
    if (auto* own = dynamic_cast<juce::FileChooserDialogBox*> (juce::Component::getCurrentlyModalComponent()))
        passKeyboardOn (*own, (flags & juce::FileBrowserComponent::saveMode) != 0);
    return dialog;
}

BString browseForFile (const BString& title, const BString& pattern, const BString&,
                       const BString& initialPath)
{
    const FolderOfProgram folder;
    juce::File start;
    if (! initialPath.isEmpty())
        start = juce::File::getCurrentWorkingDirectory().getChildFile (
            toJuce (initialPath.replaceAll ("//", "/")));

    juce::FileChooser chooser (toJuce (title), start, toJuce (pattern));
    if (! chooser.browseForFileToOpen())
        return {};
    return fromJuce (chooser.getResult().getFullPathName());
}

} // namespace Tarv
