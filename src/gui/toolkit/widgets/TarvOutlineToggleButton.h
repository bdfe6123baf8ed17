#pragma once

#include "gui/toolkit/widgets/TarvButton.h"

// Stays on when clicked: an outline with green text while off, filled while on.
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
