#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

namespace Tarv
{

// The program's pictures as bitmaps, in the resolution of the densest display. `NAME.png` is drawn from the
// file NAME.svg. ImageScale.h has functions for the intended size. For looks and threads, the same applies as
// for BDrawables.
class BImages
{
public:
    // Returns an invalid image and writes to the log if there is no such picture.
    static juce::Image get (const juce::String& name);

    // Returns the number of pixels to draw for each unit of length. `density` is that of the densest display.
    static int scaleFor (double density);
};

} // namespace Tarv
