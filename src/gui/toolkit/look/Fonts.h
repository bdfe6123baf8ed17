#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// The program's font. What differs between JUCE's versions in this stands here only.

inline juce::Font makeFont (float height, int style = juce::Font::plain)
{
#if JUCE_MAJOR_VERSION >= 8
    return juce::Font (juce::FontOptions (height, style).withMetricsKind (juce::TypefaceMetricsKind::portable));
#else
    return juce::Font (height, style);
#endif
}

// In the units of the font's height.
inline float textWidth (const juce::Font& font, const juce::String& text)
{
#if JUCE_MAJOR_VERSION >= 8
    return juce::GlyphArrangement::getStringWidth (font, text);
#else
    return font.getStringWidthFloat (text);
#endif
}
