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
