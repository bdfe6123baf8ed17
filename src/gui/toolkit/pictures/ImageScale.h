#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// A bitmap for dense displays has 2 or 3 pixels for each unit of length, and says so.

// 1 for an image that says nothing.
double getImageScale (const juce::Image& image);
void setImageScale (juce::Image& image, double scale);

// The image's size in units of length.
juce::Rectangle<float> getLogicalBounds (const juce::Image& image);
