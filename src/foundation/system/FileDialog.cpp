#include "foundation/system/FileDialog.h"

#include <juce_gui_basics/juce_gui_basics.h>

namespace Tarv
{

static juce::String toJuce (const BString& text)
{
    return juce::String::fromUTF8 (text.c_str());
}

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
    return chooser.getResult().getFullPathName().toRawUTF8();
}

} // namespace Tarv
