#include "gui/toolkit/widgets/MultilineLabel.h"

MultilineLabel::MultilineLabel()
{
    setReadOnly (true);
    setMultiLine (true, true);
    setZoomable (false);
    setIndents (0, 0);
    setScrollbarsShown (false);
    setBorder ({});
    for (const int id : { backgroundColourId, outlineColourId, focusedOutlineColourId, shadowColourId })
        setColour (id, juce::Colours::transparentBlack);
    setJustification (juce::Justification::centredLeft);
    setComponentID ("MultilineLabel");
    setSize (1000, 0); // Without a width JUCE would make a line of each letter of its first text.
}

void MultilineLabel::fitHeight()
{
    // In the middle of a higher label the room above the text would count as text.
    const auto usual = getJustificationType();
    setJustification (juce::Justification::topLeft);
    const int height = getTextHeight();
    setJustification (usual);
    setSize (getWidth(), height);
}

void MultilineLabel::setTextColour (juce::Colour colour)
{
    setColour (juce::Label::textColourId, colour);
    setColour (textColourId, colour);
    applyColourToAllText (colour, false);
}

void MultilineLabel::clearTextColour()
{
    removeColour (juce::Label::textColourId);
    removeColour (textColourId);
    applyColourToAllText (findColour (textColourId, true), false);
}

// Its own menu can only copy what is marked. Without that the right button is for the menu of the window.
void MultilineLabel::mouseDown (const juce::MouseEvent& event)
{
    if (event.mods.isLeftButtonDown() || ! getHighlightedRegion().isEmpty())
        TarvTextEditor::mouseDown (event);
}
