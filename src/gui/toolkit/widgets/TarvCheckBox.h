#pragma once

#include "gui/toolkit/widgets/TarvToggleButton.h"

// The check box of boxes and pages; a radio button when it belongs to a group.
class TarvCheckBox : public TarvToggleButton
{
public:
    explicit TarvCheckBox (const juce::String& caption = {}, int radioGroup = 0);

    void paintButton (juce::Graphics& g, bool highlighted, bool down) override;
};
