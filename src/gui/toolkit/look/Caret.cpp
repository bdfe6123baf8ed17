#include "gui/toolkit/look/Caret.h"

void Caret::setCaretPosition (const juce::Rectangle<int>& characterArea)
{
    constexpr int blinkTime = 380, width = 2;
    blinking.startTimer (blinkTime);
    show (true);
    setBounds (characterArea.withWidth (width));
}

void Caret::show (bool shown)
{
    const bool hasFocus = editor->hasKeyboardFocus (false);
    if (! hasFocus)
        blinking.stopTimer();
    setVisible (shown && hasFocus && ! editor->isCurrentlyBlockedByAnotherModalComponent());
}
