#pragma once

#include "gui/toolkit/widgets/MultilineLabel.h"
#include "gui/toolkit/widgets/TarvLabel.h"

#include <algorithm>

// Bold and a little larger than other texts, at the left edge.
inline void makeSectionHeader (TarvLabel& label)
{
    const auto font = label.getFont();
    label.setFont (font.boldened().withHeight (font.getHeight() + 2));
    label.setBorderSize ({});
}

// Fainter than other texts of the look that is active now, or as they are.
inline void setDimmed (MultilineLabel& text, bool dimmed, float contrast)
{
    text.clearTextColour();
    if (dimmed)
        text.setTextColour (text.findColour (juce::TextEditor::textColourId).contrasting (contrast));
}

inline void setDimmed (juce::Label& text, bool dimmed, float contrast)
{
    text.removeColour (juce::Label::textColourId);
    if (dimmed)
        text.setColour (juce::Label::textColourId,
                        text.findColour (juce::Label::textColourId).contrasting (contrast));
}

// A row is this high, and higher when a long text needs more lines.
constexpr int leastTextHeight = 30;

inline int heightAtWidth (MultilineLabel& text, int width)
{
    text.setSize (width, text.getHeight());
    return std::max (leastTextHeight, text.getTextHeight());
}
