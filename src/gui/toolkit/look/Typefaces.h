#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// The program's own typeface, built into it, so that texts are equally wide on every computer. Characters
// that it lacks come from the installed fonts. The look and feel gives it to JUCE, which keeps it.
juce::Typeface::Ptr programTypeface (bool bold);
