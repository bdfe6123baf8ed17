#pragma once

#include <juce_graphics/juce_graphics.h>

// Where the parts of the main window go, from its top to its bottom.
struct MainLayout
{
    // Returns the minimum height of all parts above the log together, for a window of this height.
    static int smallestUpperPart (int height) { return std::max (150, height / 3); }

    // `logHeight` is the height that the log wants; 0: there is no log. The log gets less if there isn't
    // enough room.
    MainLayout (juce::Rectangle<int> window, int headerHeight, int tileBarHeight, int logHeight);

    juce::Rectangle<int> header, tileBar, deviceList, log;
};
