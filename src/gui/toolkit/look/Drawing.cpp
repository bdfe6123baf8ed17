#include "gui/toolkit/look/Drawing.h"

#include <cmath>

PixelGrid::PixelGrid (juce::Graphics& g, const juce::Component& painted) :
    graphics (g),
    scale (g.getInternalContext().getPhysicalPixelScaleFactor()),
    origin (painted.getTopLevelComponent()->getLocalPoint (&painted, juce::Point<float>()))
{
}

PixelGrid::PixelGrid (juce::Graphics& g) :
    graphics (g),
    scale (g.getInternalContext().getPhysicalPixelScaleFactor())
{
}

juce::Rectangle<float> PixelGrid::align (juce::Rectangle<float> area) const
{
    const auto toPixel = [this] (float position, float start)
    { return std::floor ((start + position) * scale + 0.5f) / scale - start; };

    return juce::Rectangle<float>::leftTopRightBottom (
        toPixel (area.getX(), origin.x), toPixel (area.getY(), origin.y), toPixel (area.getRight(), origin.x),
        toPixel (area.getBottom(), origin.y));
}

float PixelGrid::alignThickness (float thickness) const
{
    return std::max (1.0f, std::floor (thickness * scale + 0.5f)) / scale;
}

void PixelGrid::fillLine (juce::Rectangle<int> area) const
{
    if (! area.isEmpty())
        graphics.fillRect (
            align (area.toFloat()).withHeight (alignThickness (static_cast<float> (area.getHeight()))));
}

void PixelGrid::drawFrame (juce::Rectangle<int> area, int thickness) const
{
    const auto line = alignThickness (static_cast<float> (thickness));
    auto rest = align (area.toFloat());
    graphics.fillRect (rest.removeFromTop (line));
    graphics.fillRect (rest.removeFromBottom (line));
    graphics.fillRect (rest.removeFromLeft (line));
    graphics.fillRect (rest.removeFromRight (line));
}

void PixelGrid::drawRoundedOutline (juce::Rectangle<float> area, float cornerSize, float thickness) const
{
    const auto line = alignThickness (thickness);
    graphics.drawRoundedRectangle (align (area).reduced (line / 2), cornerSize, line);
}

juce::Colour interpolateColour (juce::Colour from, juce::Colour to, float proportion)
{
    if (proportion <= 0)
        return from;
    if (proportion >= 1)
        return to;

    const auto blend = [proportion] (int start, int end)
    { return static_cast<float> (start) + static_cast<float> (end - start) * proportion; };
    const auto blendColour = [&] (int start, int end) {
        return static_cast<uint8_t> (start
                                     + static_cast<int> (static_cast<float> (end - start) * proportion));
    };

    return { blendColour (from.getRed(), to.getRed()), blendColour (from.getGreen(), to.getGreen()),
             blendColour (from.getBlue(), to.getBlue()),
             static_cast<uint8_t> (juce::roundToInt (blend (from.getAlpha(), to.getAlpha()))) };
}
