#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// Bitmaps for dense displays have 2 or 3 pixels for each unit of length. This scale is stored in the image.

// Returns 1 for an image without a stored scale.
double getImageScale (const juce::Image& image);
void setImageScale (juce::Image& image, double scale);

// Returns the size of the image in units of length.
juce::Rectangle<float> getLogicalBounds (const juce::Image& image);
