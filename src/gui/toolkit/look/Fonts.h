#pragma once

#include <juce_gui_basics/juce_gui_basics.h>

// The program's typeface at this height; the style is one of juce::Font.
juce::Font makeFont (float height, int style = juce::Font::plain);

float textWidth (const juce::Font& font, const juce::String& text);
