#pragma once

#include "gui/toolkit/panels/SolidComponent.h"

// A thin line between rows or below a top bar, with room around it.
class LayoutLine : public SolidComponent
{
public:
    LayoutLine();

    void setMargins (juce::BorderSize<int> newMargins);

    // The line keeps its thickness and moves to the middle.
    void setHeight (int height);

    void paint (juce::Graphics& g) override;

private:
    juce::BorderSize<int> margins;
};
