#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class TarvLabel : public juce::Label
{
public:
    explicit TarvLabel (const juce::String& text = {});

    void enablementChanged() override;
    void colourChanged() override;
};

// Returns the width that the label needs for its text.
int getLabelTextWidth (const juce::Label& label);
