#pragma once

#include "gui/toolkit/widgets/TarvLabel.h"

#include <memory>

// The bold, centred title of a page.
std::unique_ptr<TarvLabel> createTitleLabel (const juce::String& text);

// Where a title of this width goes between what takes `left` and `right` pixels at the two ends of a bar:
// in the middle of the bar if it fits there, else as near to it as possible.
juce::Range<int> centreTitle (int barWidth, int titleWidth, int left, int right);
