#include "app/panel/MainLayout.h"

#include <algorithm>

static constexpr int margin = 10;

MainLayout::MainLayout (juce::Rectangle<int> window, int headerHeight, int tileBarHeight, int logHeight)
{
    const int maxForLog = std::max (0, window.getHeight() - smallestUpperPart (window.getHeight()));
    log = window.removeFromBottom (std::min (logHeight, maxForLog)).reduced (margin, 0);

    header = window.removeFromTop (headerHeight);
    window.removeFromTop (2);
    tileBar = window.removeFromTop (tileBarHeight);
    deviceList = window.withTrimmedLeft (margin); // its scroll bar is at the edge of the window
}
