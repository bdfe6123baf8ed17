#include "gui/toolkit/panels/LayoutLine.h"

#include "gui/toolkit/look/Drawing.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"

#include <algorithm>

LayoutLine::LayoutLine()
{
    setOpaque (false); // a row that fades away shows its own colour behind the line
    setSize (2, 1);
}

void LayoutLine::setMargins (juce::BorderSize<int> newMargins)
{
    margins = newMargins;
    repaint();
}

void LayoutLine::setHeight (int height)
{
    const int thickness = std::max (0, getHeight() - margins.getTopAndBottom());
    margins.setTop (std::max (0, (height - thickness) / 2));
    margins.setBottom (std::max (0, height - thickness - margins.getTop()));
    setSize (getWidth(), height);
    repaint();
}

void LayoutLine::paint (juce::Graphics& g)
{
    g.setColour (findColour (TarvLookAndFeel::layoutLineColourId));
    PixelGrid (g, *this).fillLine (margins.subtractedFrom (getLocalBounds()));
}
