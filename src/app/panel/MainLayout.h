#pragma once

#include <juce_graphics/juce_graphics.h>

// Where the parts of the main window go, from its top to its bottom.
struct MainLayout
{
    // Nothing takes more of the window than leaves this above the log.
    static int smallestUpperPart (int height) { return std::max (150, height / 3); }

    // The log gets the height that it wants if there is room. Without a log that is 0.
    MainLayout (juce::Rectangle<int> window, int headerHeight, int tileBarHeight, int logHeight);

    juce::Rectangle<int> header, tileBar, deviceList, log;
};
