#pragma once

#include "foundation/BString.h"

#include <juce_gui_basics/juce_gui_basics.h>

// Stores the place of the window in a section of the settings. With the prefix "Main", the keys are
// "MainLeft", "MainTop", "MainWidth" and "MainHeight".

void storeWindowBounds (const juce::Component& window, bool storeSize, const Tarv::BString& section,
                        const Tarv::BString& keyPrefix);

// Moves the window to its stored place. If none is stored, centres it over the window that contains
// `reference`, or on the main monitor if that window isn't visible or `reference` is null. A default size of
// 0 means the current size.
void restoreWindowBounds (juce::Component& window, const juce::Component* reference, bool restoreSize,
                          const Tarv::BString& section, const Tarv::BString& keyPrefix, int defaultWidth = 0,
                          int defaultHeight = 0);

// Centres the component over the window that contains `reference`. Returns false if that window isn't
// visible.
bool centreOverComponent (juce::Component& component, const juce::Component* reference);

// Sets the zoom of the whole program in percent. At 100, each unit of length is one pixel, whatever the scale
// of the monitor is. 0 means that the user has chosen no zoom. The program is then as large as other
// programs. Windows grow and shrink with their contents, but stay within the screen.
void setZoom (int percent);

// Applies the same zoom again. Call this after the desktop or the monitors have changed.
void refreshZoom();

// Returns the zoom in percent that applies if the user has chosen none.
int getDefaultZoom();

// Moves the window to the edge of the desktop if more than a third of it is beyond the left or upper edge, or
// more than two thirds are beyond the right or lower edge.
juce::Rectangle<int> keepOnDesktop (juce::Rectangle<int> window, juce::Rectangle<int> desktop);
