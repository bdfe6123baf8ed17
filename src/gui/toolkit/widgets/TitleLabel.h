#pragma once

#include "gui/toolkit/widgets/TarvLabel.h"

#include <memory>

// Creates the bold, centred title of a page.
std::unique_ptr<TarvLabel> createTitleLabel (const juce::String& text);

// Returns the horizontal range for a title of this width in a bar. `left` and `right` are the pixels in use
// at its two ends. The title is in the middle of the bar if it fits there, otherwise as near to it as
// possible.
juce::Range<int> centreTitle (int barWidth, int titleWidth, int left, int right);
