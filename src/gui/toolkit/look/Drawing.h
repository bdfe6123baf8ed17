#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// A frame inside the area, in the current colour. Sharp at every scale, since JUCE puts only rectangles of
// whole numbers on whole pixels.
void drawFrame (juce::Graphics& g, juce::Rectangle<int> area, int thickness = 1);

// The same for shapes with round corners: the screen's pixels under a component while it is painted.
class PixelGrid
{
public:
    PixelGrid (const juce::Graphics& g, const juce::Component& painted);

    // The area with its edges moved to the nearest edges of pixels.
    juce::Rectangle<float> align (juce::Rectangle<float> area) const;

    // At least one pixel, and a whole number of them.
    float alignThickness (float thickness) const;

    // A line along the inside of the area.
    void drawRoundedOutline (juce::Graphics& g, juce::Rectangle<float> area, float cornerSize,
                             float thickness) const;

private:
    const float scale;
    const juce::Point<float> origin;
};

// From one colour to another as the proportion goes from 0 to 1.
juce::Colour interpolateColour (juce::Colour from, juce::Colour to, float proportion);
