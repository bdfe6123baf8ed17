#include "gui/toolkit/widgets/TarvButton.h"

TarvButton::TarvButton (const juce::String& caption) : ToolkitButton (caption)
{
    TarvLookAndFeel::ensureInstalled();
}

void TarvButton::setStyle (const Style& newStyle)
{
    style = newStyle;
    repaint();
}

void TarvButton::setMaximumWidth (int width)
{
    maximumWidth = width;
    resized();
}

void TarvButton::resized()
{
    if (maximumWidth > 0 && getWidth() > maximumWidth)
        setSize (maximumWidth, getHeight());
}

void TarvButton::paintButton (juce::Graphics& g, bool highlighted, bool down)
{
    auto* look = TarvLookAndFeel::instance();
    const auto colour = findColour (getToggleState() ? buttonOnColourId : buttonColourId);
    look->drawButtonBackgroundExtended (g, *this, colour, highlighted, down, style);
    look->drawTarvButtonText (g, *this, highlighted, style);
}
