#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// A drop-down list. Return and Space open it, and the arrow keys select.
class TarvComboBox : public juce::ComboBox
{
public:
    TarvComboBox() { setHasFocusOutline (true); }

    bool keyPressed (const juce::KeyPress& key) override
    {
        const bool opens = key == juce::KeyPress::spaceKey;
        return juce::ComboBox::keyPressed (opens ? juce::KeyPress (juce::KeyPress::returnKey) : key);
    }
};
