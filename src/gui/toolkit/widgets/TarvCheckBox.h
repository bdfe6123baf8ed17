#pragma once

#include "gui/toolkit/widgets/TarvToggleButton.h"

// The program's check box. It is a radio button if it belongs to a group.
class TarvCheckBox : public TarvToggleButton
{
public:
    explicit TarvCheckBox (const juce::String& caption = {}, int radioGroup = 0);

    void paintButton (juce::Graphics& g, bool highlighted, bool down) override;
};
