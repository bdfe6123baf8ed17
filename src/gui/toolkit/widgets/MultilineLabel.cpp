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
    setSize (1000, 0); // without a width, JUCE would put each letter of the first text on a line of its own
}

void MultilineLabel::fitHeight()
{
    // If the text is centred in a higher label, JUCE counts the space above the text as part of the text's
    // height.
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

// The label's own menu can only copy selected text. If nothing is selected, the right button opens the menu
// of the window.
void MultilineLabel::mouseDown (const juce::MouseEvent& event)
{
    if (event.mods.isLeftButtonDown() || ! getHighlightedRegion().isEmpty())
        TarvTextEditor::mouseDown (event);
}
