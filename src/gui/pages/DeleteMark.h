#pragma once

#include "gui/toolkit/widgets/ToggleButtonWithBackground.h"

// The red mark of a row that will be deleted when the user clicks "Done".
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
