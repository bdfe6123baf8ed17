#include "gui/toolkit/panels/TarvComponentWithSeparator.h"

#include "gui/toolkit/look/Drawing.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"

TarvComponentWithSeparator::TarvComponentWithSeparator (SeparatorPosition position) :
    separatorPosition (position)
{
}

void TarvComponentWithSeparator::paint (juce::Graphics& g)
{
    SolidComponent::paint (g);
    drawSeparator (g, findColour (TarvLookAndFeel::separatorColourId),
                   static_cast<float> (separatorThickness), 0);
}

void TarvComponentWithSeparator::drawSeparator (juce::Graphics& g, juce::Colour colour, float thickness,
                                                float cornerSize)
{
    if (thickness <= 0 || hideTopLine)
        return;

    auto bar = separatorInsets.subtractedFrom (getLocalBounds()).toFloat();
    if (separatorPosition == middle)
        bar = bar.withTrimmedTop ((bar.getHeight() - thickness) / 2);
    else if (separatorPosition == bottom)
        bar = bar.withTrimmedTop (bar.getHeight() - thickness);
    if (separatorPosition != wholeArea)
        bar = bar.withHeight (thickness);

    g.setColour (colour);
    if (cornerSize > 0)
        g.fillRoundedRectangle (bar, cornerSize);
    else
        PixelGrid (g, *this).fillLine (bar.toNearestInt());
}
