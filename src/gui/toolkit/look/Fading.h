#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// Fades the component in or out. A component without a parent is shown or hidden at once.
void setVisibleAnimated (juce::Component& component, bool visible, int milliseconds);
