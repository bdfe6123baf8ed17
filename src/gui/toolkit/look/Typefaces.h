#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// Returns the program's own typeface. It is built into the program, so that texts have the same width on
// every computer. Characters that it lacks come from the installed fonts. TarvLookAndFeel passes it to JUCE,
// which keeps it.
juce::Typeface::Ptr programTypeface (bool bold);
