#include "foundation/juce/FileDialog.h"

#include "foundation/JuceText.h"

#include <juce_gui_basics/juce_gui_basics.h>

namespace Tarv
{

BString browseForFile (const BString& title, const BString& pattern, const BString&,
                       const BString& initialPath)
{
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
