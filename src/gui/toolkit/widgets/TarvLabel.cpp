#include "gui/toolkit/widgets/TarvLabel.h"

#include "gui/toolkit/look/Fonts.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"

TarvLabel::TarvLabel (const juce::String& text) : juce::Label ({}, text)
{
    TarvLookAndFeel::ensureInstalled();
}

void TarvLabel::enablementChanged()
{
    juce::Label::enablementChanged();
    repaint();
}

void TarvLabel::colourChanged()
{
    juce::Label::colourChanged();
    repaint();
}

int getLabelTextWidth (const juce::Label& label)
{
    return static_cast<int> (textWidth (label.getFont(), label.getText())) + 2
           + label.getBorderSize().getLeftAndRight();
}
