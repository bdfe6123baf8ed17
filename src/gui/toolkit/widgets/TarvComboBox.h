#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// A list that opens in place. With the keyboard, Return and Space open it, and the arrows choose.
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
