#include "gui/toolkit/look/Fonts.h"

juce::Font makeFont (float height, int style)
{
    return juce::Font (height, style);
}

float textWidth (const juce::Font& font, const juce::String& text)
{
    return font.getStringWidthFloat (text);
}
