#include "gui/toolkit/widgets/TarvCheckBox.h"

#include "gui/toolkit/look/TarvLookAndFeel.h"

TarvToggleButton::TarvToggleButton (const juce::String& caption) : ToolkitButton (caption)
{
    TarvLookAndFeel::ensureInstalled();
}

TarvCheckBox::TarvCheckBox (const juce::String& caption, int radioGroup) : TarvToggleButton (caption)
{
    setRadioGroupId (radioGroup, juce::dontSendNotification);
    clicks.setRingOutside (3);
}

// Draws the box at the left edge, to align it with the components above and below. JUCE leaves some space
// there.
void TarvCheckBox::paintButton (juce::Graphics& g, bool highlighted, bool down)
{
    g.setOrigin (-3, 0);
    TarvToggleButton::paintButton (g, highlighted, down);
}
