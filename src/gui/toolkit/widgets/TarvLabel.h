#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

class TarvLabel : public juce::Label
{
public:
    explicit TarvLabel (const juce::String& text = {});

    void enablementChanged() override;
    void colourChanged() override;
};

// How wide a label must be for its text.
int getLabelTextWidth (const juce::Label& label);
