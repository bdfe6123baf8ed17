#pragma once

#include "gui/toolkit/widgets/TarvCheckBox.h"

// A check box on a coloured, rounded background, such as the "Delete" mark of list rows.
class ToggleButtonWithBackground : public TarvCheckBox
{
public:
    ToggleButtonWithBackground (const juce::String& caption, juce::Colour background);

    // The height doesn't change.
    void fitWidthToText();

    void colourChanged() override;

protected:
    void paintButton (juce::Graphics& g, bool highlighted, bool down) override;

private:
    const juce::Colour backgroundColour;
    static constexpr int inset = 10;
};
