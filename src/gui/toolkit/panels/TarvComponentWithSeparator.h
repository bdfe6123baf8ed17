#pragma once

#include "gui/toolkit/panels/SolidComponent.h"

// A panel with one line across it.
class TarvComponentWithSeparator : public SolidComponent
{
public:
    enum SeparatorPosition
    {
        top,
        middle,
        bottom,
        wholeArea
    };

    explicit TarvComponentWithSeparator (SeparatorPosition position);

    void paint (juce::Graphics& g) override;

protected:
    void drawSeparator (juce::Graphics& g, juce::Colour colour, float thickness, float cornerSize);

    juce::BorderSize<int> separatorInsets;
    const SeparatorPosition separatorPosition;
    int separatorThickness = 1;
};
