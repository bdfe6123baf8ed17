#pragma once

#include "gui/toolkit/widgets/TarvButton.h"

// A button that switches on and off. It is an outline with green text while off, and filled while on.
class TarvOutlineToggleButton : public TarvButton
{
public:
    explicit TarvOutlineToggleButton (const juce::String& caption);

    void lookAndFeelChanged() override;

protected:
    void buttonStateChanged() override;

private:
    void showState();
};
