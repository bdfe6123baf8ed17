#pragma once

#include "gui/toolkit/widgets/TarvCheckBox.h"

// The on/off switch, whose knob slides when its state changes.
class ToggleButtonOnOffSlider : public TarvCheckBox, private juce::Timer
{
public:
    // The style says where the switch lies in its component; the text takes the room that is left.
    explicit ToggleButtonOnOffSlider (const juce::String& caption = {},
                                      juce::Justification style = juce::Justification::centredRight);

    int getBestWidth (int height) const;

    // Without animation the knob jumps.
    void setAnimated (bool shouldBeAnimated);

protected:
    void buttonStateChanged() override;
    void paintButton (juce::Graphics& g, bool highlighted, bool down) override;

private:
    void timerCallback() override;
    void jumpToState();

    const juce::Justification style;
    static constexpr int knobSize = 24;
    bool animated = true;
    bool shownState = false;
    float position = 0; // 0 is off, 1 is on.
    float step = 0;
};
