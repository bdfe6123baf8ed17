#pragma once

#include "gui/toolkit/look/Fonts.h"

#include <algorithm>

// Returns how many lines the text needs. JUCE's layout never breaks a word, and counts a long Japanese text
// as one word, because it has no spaces. So the result is at least the number of lines that the width of the
// text needs.
inline int countTextLines (const juce::String& text, const juce::Font& font, int width)
{
    const auto room = static_cast<float> (std::max (1, width));
    juce::AttributedString words;
    words.append (text, font);
    juce::TextLayout lines;
    lines.createLayout (words, room);
    return std::max (lines.getNumLines(), 1 + static_cast<int> (textWidth (font, text) / room));
}
