#include "gui/toolkit/widgets/TarvCheckBox.h"

#include "gui/toolkit/look/TarvLookAndFeel.h"

TarvToggleButton::TarvToggleButton (const juce::String& caption) : ToolkitButton (caption)
{
    TarvLookAndFeel::ensureInstalled();
}

TarvCheckBox::TarvCheckBox (const juce::String& caption, int radioGroup) : TarvToggleButton (caption)
{
    setRadioGroupId (radioGroup, juce::dontSendNotification);
}

// At the left edge, in line with what stands above and below. JUCE leaves some room there, for the ring too.
void TarvCheckBox::paintButton (juce::Graphics& g, bool highlighted, bool down)
{
    if (! hasKeyboardFocus (false))
        g.setOrigin (-3, 0);
    TarvToggleButton::paintButton (g, highlighted, down);
}
