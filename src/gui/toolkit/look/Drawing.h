#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// Aligns what a component paints with the pixels of the screen, so that edges are sharp and lines equally
// thick at every scale.
class PixelGrid
{
public:
    PixelGrid (juce::Graphics& g, const juce::Component& painted);

    // For a component that is a window itself.
    explicit PixelGrid (juce::Graphics& g);

    // Moves each edge of the area to the nearest edge of a pixel.
    juce::Rectangle<float> align (juce::Rectangle<float> area) const;

    // Rounds to whole pixels, at least one.
    float alignThickness (float thickness) const;

    // These draw in the current colour. A line is as thick as its area is high. Frames and outlines are drawn
    // inside their area.
    void fillLine (juce::Rectangle<int> area) const;
    void drawFrame (juce::Rectangle<int> area, int thickness = 1) const;
    void drawRoundedOutline (juce::Rectangle<float> area, float cornerSize, float thickness) const;

private:
    juce::Graphics& graphics;
    const float scale;
    const juce::Point<float> origin;
};

// Returns `from` for the proportion 0 and `to` for 1.
juce::Colour interpolateColour (juce::Colour from, juce::Colour to, float proportion);
