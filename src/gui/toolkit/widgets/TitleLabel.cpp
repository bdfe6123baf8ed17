#include "gui/toolkit/widgets/TitleLabel.h"

#include <algorithm>

std::unique_ptr<TarvLabel> createTitleLabel (const juce::String& text)
{
    auto label = std::make_unique<TarvLabel> (text);
    // A long title gets more lines. It isn't squeezed, and doesn't touch the buttons.
    label->setBorderSize ({ 0, 6, 0, 6 });
    label->setMinimumHorizontalScale (1.0f);
    label->setJustificationType (juce::Justification::centred);
    label->setFont (label->getFont().boldened());
    return label;
}

juce::Range<int> centreTitle (int barWidth, int titleWidth, int left, int right)
{
    const int room = barWidth - titleWidth;
    int margin = std::max (left, right);
    if (room >= 2 * margin)
        return { margin, barWidth - margin };

    margin += (room - 2 * margin) / 2;
    if (margin < left)
        return { left, barWidth - std::max (room - left, right) };
    if (margin < right)
        return { std::max (room - right, left), barWidth - right };
    return { margin, barWidth - margin };
}
