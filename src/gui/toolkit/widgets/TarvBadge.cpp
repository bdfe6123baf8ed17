#include "gui/toolkit/widgets/TarvBadge.h"

#include "gui/toolkit/look/Fonts.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"

#include <algorithm>

using Look = TarvLookAndFeel;

TarvBadge::TarvBadge (const juce::String& badgeText) : text (badgeText)
{
    TarvLookAndFeel::ensureInstalled();
    setSize (15, 15);
    setInterceptsMouseClicks (false, false);
}

void TarvBadge::setText (const juce::String& newText)
{
    text = newText;
    repaint();
}

void TarvBadge::setInsets (juce::BorderSize<int> newInsets)
{
    insets = newInsets;
    repaint();
}

void TarvBadge::enablementChanged()
{
    repaint();
}

juce::Colour TarvBadge::findOwnColour (int lightId, int darkId) const
{
    const auto colour = findColour (Look::isDarkLook() ? darkId : lightId);
    if (isEnabled())
        return colour;
    const auto grey = static_cast<uint8_t> (juce::roundToInt (colour.getPerceivedBrightness() * 255));
    return juce::Colour (grey, grey, grey).withAlpha (colour.getAlpha());
}

void TarvBadge::paint (juce::Graphics& g)
{
    const auto background =
        findOwnColour (Look::badgeBackgroundLightColourId, Look::badgeBackgroundDarkColourId);
    const auto fill = findOwnColour (Look::badgeFillLightColourId, Look::badgeFillDarkColourId);
    const auto textColour = findOwnColour (Look::badgeTextLightColourId, Look::badgeTextDarkColourId);

    g.setColour (background);
    g.fillRect (getLocalBounds());

    const auto inner = insets.subtractedFrom (getLocalBounds());
    if (inner.isEmpty())
        return;

    const auto pill = inner.toFloat();
    const float corner = std::min (pill.getWidth(), pill.getHeight()) / 2;
    g.setColour (fill);
    g.fillRoundedRectangle (pill, corner);

    g.setColour (textColour);
    g.setFont (makeFont (std::max (1.0f, pill.getHeight() * 0.7f)));
    g.drawFittedText (text, pill.reduced (pill.getHeight() / 4, 0).toNearestInt(),
                      juce::Justification::centred, 1);
}
