#pragma once

#include "gui/toolkit/look/Fonts.h"
#include "gui/toolkit/widgets/MultilineLabel.h"
#include "gui/toolkit/widgets/TarvLabel.h"

#include <algorithm>
#include <cmath>

// Where there are no ports.
inline constexpr const char* howToGetPorts = "Plug a device in, connect one, or add a virtual port.";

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

// Chinese and Japanese are written without spaces.
inline bool breaksAnywhere (const juce::String& word)
{
    for (auto place = word.getCharPointer(); ! place.isEmpty();)
        if (const auto sign = place.getAndAdvance(); sign >= 0x2E80 && sign < 0xA4D0)
            return true;
    return false;
}

// A text breaks between words. When one alone is too long for a line, all get smaller.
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

// A row is this high, and higher when a long text needs more lines.
constexpr int leastTextHeight = 30;

inline int heightAtWidth (MultilineLabel& text, int width)
{
    fitWords (text, width);
    text.setSize (width, text.getHeight());
    return std::max (leastTextHeight, text.getTextHeight());
}
