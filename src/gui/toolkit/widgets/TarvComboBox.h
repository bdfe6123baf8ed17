#pragma once

#include "gui/toolkit/widgets/Clicks.h"

#include <juce_gui_basics/juce_gui_basics.h>
#include <utility>

// A drop-down list. A click, Return and Space open it, and the arrow keys select.
class TarvComboBox : public juce::ComboBox
{
public:
    TarvComboBox() { setHasFocusOutline (true); }

    // JUCE would open the list at the press already. If the user scrolled the page by this component, the
    // release would then select something.
    void mouseDown (const juce::MouseEvent& event) override
    {
        isPressed = isEnabled() && event.mods.isLeftButtonDown() && ! isPopupActive();
    }

    void mouseDrag (const juce::MouseEvent&) override {}

    void mouseUp (const juce::MouseEvent& event) override
    {
        if (std::exchange (isPressed, false) && event.getDistanceFromDragStart() <= Clicks::farthestInPress)
            showPopup();
    }

    bool keyPressed (const juce::KeyPress& key) override
    {
        const bool opens = key == juce::KeyPress::spaceKey;
        return juce::ComboBox::keyPressed (opens ? juce::KeyPress (juce::KeyPress::returnKey) : key);
    }

private:
    bool isPressed = false;
};
