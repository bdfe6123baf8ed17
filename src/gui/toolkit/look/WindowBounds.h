#pragma once

#include "foundation/BString.h"

#include <juce_gui_basics/juce_gui_basics.h>

// Stores the place of the window. A section of the settings keeps it under four keys, for the prefix "Main"
// these are "MainLeft", "MainTop", "MainWidth" and "MainHeight".

void storeWindowBounds (const juce::Component& window, bool storeSize, const Tarv::BString& section,
                        const Tarv::BString& keyPrefix);

// Without a stored place, the window is centred over `reference`, or on the main monitor if that is null. A
// default size of 0 means the current size.
void restoreWindowBounds (juce::Component& window, const juce::Component* reference, bool restoreSize,
                          const Tarv::BString& section, const Tarv::BString& keyPrefix, int defaultWidth = 0,
                          int defaultHeight = 0);

// Centres the component over the window that contains `reference`. Returns false if that window isn't
// visible.
bool centreOverComponent (juce::Component& component, const juce::Component* reference);

// Sets the user's zoom of the whole program, in percent of the pixels. The monitor's own scale isn't added to
// it. 0: no choice, the program is as large as other programs. Windows grow and shrink with their contents,
// but stay within the screen.
void setZoom (int percent);

// Applies the same zoom again. Call this after the desktop or the monitors have changed.
void refreshZoom();

// Returns the zoom in percent that applies without a choice.
int getDefaultZoom();

// Moves the window to the edge of the desktop if more than a third of it is beyond the left or upper edge, or
// more than two thirds are beyond the right or lower edge.
juce::Rectangle<int> keepOnDesktop (juce::Rectangle<int> window, juce::Rectangle<int> desktop);
