#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// The screen's pixels under a component while it is painted. Edges that lie on them are sharp at every scale,
// and lines are equally thick everywhere.
class PixelGrid
{
public:
    PixelGrid (juce::Graphics& g, const juce::Component& painted);

    // For a component that is a window.
    explicit PixelGrid (juce::Graphics& g);

    // The area with its edges moved to the nearest edges of pixels.
    juce::Rectangle<float> align (juce::Rectangle<float> area) const;

    // At least one pixel, and a whole number of them.
    float alignThickness (float thickness) const;

    // All in the current colour. A line is as thick as its area is high; frames and outlines lie inside
    // theirs.
    void fillLine (juce::Rectangle<int> area) const;
    void drawFrame (juce::Rectangle<int> area, int thickness = 1) const;
    void drawRoundedOutline (juce::Rectangle<float> area, float cornerSize, float thickness) const;

private:
    juce::Graphics& graphics;
    const float scale;
    const juce::Point<float> origin;
};

// From one colour to another as the proportion goes from 0 to 1.
juce::Colour interpolateColour (juce::Colour from, juce::Colour to, float proportion);
