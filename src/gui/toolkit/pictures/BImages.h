#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

namespace Tarv
{

// The program's pictures as bitmaps, sharp on the densest display. `NAME.png` is drawn from the file
// NAME.svg; ImageScale.h tells how large it is meant to be. Looks and threads: as with BDrawables.
class BImages
{
public:
    // Invalid, with a line in the log, when there is no such picture.
    static juce::Image get (const juce::String& name);

    // How many pixels are drawn for each unit of length, when the densest display has `density`.
    static int scaleFor (double density);
};

} // namespace Tarv
