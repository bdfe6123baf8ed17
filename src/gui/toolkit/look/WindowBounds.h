#pragma once

#include "foundation/BString.h"

#include <juce_gui_basics/juce_gui_basics.h>

// Where a window was when it was last used. A section of the settings keeps it under four keys, such as
// "MainLeft", "MainTop", "MainWidth" and "MainHeight" for the prefix "Main".

void storeWindowBounds (const juce::Component& window, bool storeSize, const Tarv::BString& section,
                        const Tarv::BString& keyPrefix);

// Without a stored place it is centred over the reference, which may be null, or on the main monitor.
// Default sizes of 0 mean the present one.
void restoreWindowBounds (juce::Component& window, const juce::Component* reference, bool restoreSize,
                          const Tarv::BString& section, const Tarv::BString& keyPrefix, int defaultWidth = 0,
                          int defaultHeight = 0);

// Over the window that holds the reference. False when there is none to be seen.
bool centreOverComponent (juce::Component& component, const juce::Component* reference);

// The zoom of the whole program as the user chooses it, in percent of the pixels: the monitor's own scale
// does not add to it. 0: no choice, as large as other programs. Windows grow and shrink with what they show,
// within the screen.
void setZoom (int percent);

// The same choice, after the desktop or the monitors have changed.
void refreshZoom();

// What no choice stands for now, in percent.
int getDefaultZoom();

// Moves a window that is mostly outside the desktop back to its edge.
juce::Rectangle<int> keepOnDesktop (juce::Rectangle<int> window, juce::Rectangle<int> desktop);
