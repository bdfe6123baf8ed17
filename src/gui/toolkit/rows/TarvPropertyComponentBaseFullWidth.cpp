#include "gui/toolkit/rows/TarvPropertyComponentBaseFullWidth.h"

void TarvPropertyComponentBaseFullWidth::resized()
{
    layoutEditor (getLocalBounds().withTrimmedLeft (getIndent()));
}

void TarvPropertyComponentBaseFullWidth::layoutEditor (juce::Rectangle<int> area)
{
    if (auto* editor = getChildComponent (0))
        editor->setBounds (area.reduced (0, 1)); // so that the frames of neighbours don't touch
}
