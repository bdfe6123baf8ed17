#include "gui/toolkit/widgets/ToggleButtonWithBackground.h"

#include "gui/toolkit/look/TarvLookAndFeel.h"

#include <algorithm>

ToggleButtonWithBackground::ToggleButtonWithBackground (const juce::String& caption,
                                                        juce::Colour background) :
    TarvCheckBox (caption),
    backgroundColour (background)
{
}

void ToggleButtonWithBackground::fitWidthToText()
{
    changeWidthToFitText();
    setSize (getWidth() + inset, getHeight());
}

void ToggleButtonWithBackground::colourChanged()
{
    if (isColourSpecified (textColourId)) // the box around the tick has the colour of the text
        setColour (tickDisabledColourId, findColour (textColourId).withAlpha (0.6f));
    TarvCheckBox::colourChanged();
}

void ToggleButtonWithBackground::paintButton (juce::Graphics& g, bool highlighted, bool down)
{
    auto* look = TarvLookAndFeel::instance();
    look->drawButtonBackgroundExtended (g, *this, backgroundColour, highlighted, down, {});

    if (getButtonText().isNotEmpty())
    {
        g.setOrigin (inset / 2, 0);
        TarvToggleButton::paintButton (g, highlighted, down);
    }
    else if (getToggleState())
    {
        const auto size = std::min (static_cast<float> (getHeight()) * 0.75f, 15.0f) * 1.1f;
        const auto tick = look->getTickShape (0.75f);
        g.setColour (findColour (tickColourId).withMultipliedAlpha (isEnabled() ? 1.0f : 0.5f));
        g.fillPath (tick, tick.getTransformToScaleToFit (
                              getLocalBounds().toFloat().withSizeKeepingCentre (size, size), true));
    }
}
