#include "gui/toolkit/panels/DefaultWindowContent.h"

#include "gui/toolkit/look/Drawing.h"
#include "gui/toolkit/look/TarvLookAndFeel.h"

void DefaultWindowContent::paint (juce::Graphics& g)
{
    SolidComponent::paint (g);
    if (! hideTopLine)
    {
        g.setColour (findColour (TarvLookAndFeel::contentBorderColourId));
        PixelGrid (g, *this).fillLine ({ getWidth(), 1 });
    }
}
