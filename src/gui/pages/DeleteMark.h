#pragma once

#include "gui/toolkit/widgets/ToggleButtonWithBackground.h"

// The red mark of a row that goes when the user clicks on "Done".
class DeleteMark : public ToggleButtonWithBackground
{
public:
    explicit DeleteMark (const juce::String& caption) :
        ToggleButtonWithBackground (caption, juce::Colour (0xffff3030))
    {
        setColour (textColourId, juce::Colours::white);
        setColour (tickColourId, juce::Colours::white);
        setSize (100, 30);
        fitWidthToText();
    }
};
