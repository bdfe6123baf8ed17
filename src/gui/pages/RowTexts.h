#pragma once

#include "gui/toolkit/look/Fonts.h"
#include "gui/toolkit/widgets/MultilineLabel.h"
#include "gui/toolkit/widgets/TarvLabel.h"

#include <algorithm>
#include <cmath>

// Shown where a list has no ports.
inline constexpr const char* howToGetPorts = "Plug a device in, connect one, or add a virtual port.";

// Makes the font bold and a little larger, and removes the border.
inline void makeSectionHeader (TarvLabel& label)
{
    const auto font = label.getFont();
    label.setFont (font.boldened().withHeight (font.getHeight() + 2));
    label.setBorderSize ({});
}

// Makes the text fainter than other texts of the active look. If `dimmed` is false, restores the usual
// colour.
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

// Whether the word contains Chinese or Japanese characters. These languages are written without spaces, and a
// line may end after any character.
inline bool breaksAnywhere (const juce::String& word)
{
    for (auto place = word.getCharPointer(); ! place.isEmpty();)
        if (const auto sign = place.getAndAdvance(); sign >= 0x2E80 && sign < 0xA4D0)
            return true;
    return false;
}

// Makes the font smaller if the longest word is wider than a line, since a text breaks only between words.
inline void fitWords (MultilineLabel& text, int width)
{
    constexpr float usualHeight = 14, leastHeight = 10, roomForCaret = 3;
    float longest = 1;
    for (const auto& word : juce::StringArray::fromTokens (text.getText(), false))
        if (! breaksAnywhere (word))
            longest = std::max (longest, textWidth (makeFont (usualHeight), word));
    const float height =
        std::clamp (std::floor (usualHeight * (static_cast<float> (width) - roomForCaret) / longest),
                    leastHeight, usualHeight);
    if (height != text.getFont().getHeight())
        text.applyFontToAllText (makeFont (height));
}

// The minimum height of a row. A long text that needs more lines makes the row higher.
constexpr int leastTextHeight = 30;

inline int heightAtWidth (MultilineLabel& text, int width)
{
    fitWords (text, width);
    text.setSize (width, text.getHeight());
    return std::max (leastTextHeight, text.getTextHeight());
}
