#pragma once

#include "gui/toolkit/look/Fonts.h"

#include <algorithm>

// Returns how many lines the text needs. The width of the text counts too, because JUCE's layout puts a word
// on one line even if it is too long. Japanese has no gaps between words.
inline int countTextLines (const juce::String& text, const juce::Font& font, int width)
{
    const auto room = static_cast<float> (std::max (1, width));
    juce::AttributedString words;
    words.append (text, font);
    juce::TextLayout lines;
    lines.createLayout (words, room);
    return std::max (lines.getNumLines(), 1 + static_cast<int> (textWidth (font, text) / room));
}
