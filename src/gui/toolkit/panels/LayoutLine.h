#pragma once

#include "gui/toolkit/panels/SolidComponent.h"

// A thin line between rows or below a top bar, with margins.
class LayoutLine : public SolidComponent
{
public:
    LayoutLine();

    void setMargins (juce::BorderSize<int> newMargins);

    // The line keeps its thickness, and is centred in the new height.
    void setHeight (int height);

    void paint (juce::Graphics& g) override;

private:
    juce::BorderSize<int> margins;
};
