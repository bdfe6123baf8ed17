#include "gui/toolkit/widgets/TarvOutlineToggleButton.h"

TarvOutlineToggleButton::TarvOutlineToggleButton (const juce::String& caption) : TarvButton (caption)
{
    setClickingTogglesState (true);
    showState();
}

void TarvOutlineToggleButton::lookAndFeelChanged()
{
    showState();
}

void TarvOutlineToggleButton::buttonStateChanged()
{
    showState();
}

void TarvOutlineToggleButton::showState()
{
    const bool off = ! getToggleState();
    auto shown = getStyle();
    shown.drawOutline = shown.noFill = off;
    shown.outlineThickness = 1.0f;
    setStyle (shown);
    setColour (buttonOnColourId, findColour (buttonColourId));
}
