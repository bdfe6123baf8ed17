#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// Creates the program's font. JUCE 7 and JUCE 8 create and measure fonts in different ways. The functions in
// this file hide the difference.

inline juce::Font makeFont (float height, int style = juce::Font::plain)
{
#if JUCE_MAJOR_VERSION >= 8
    return juce::Font (
        juce::FontOptions (height, style).withMetricsKind (juce::TypefaceMetricsKind::portable));
#else
    return juce::Font (height, style);
#endif
}

// Returns the width in the units of the font's height.
inline float textWidth (const juce::Font& font, const juce::String& text)
{
#if JUCE_MAJOR_VERSION >= 8
    return juce::GlyphArrangement::getStringWidth (font, text);
#else
    return font.getStringWidthFloat (text);
#endif
}
