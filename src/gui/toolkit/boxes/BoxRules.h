#pragma once

#include "gui/toolkit/boxes/DialogBoxW.h"

#include <vector>

// What can be said about a box before there is one.
namespace boxRules
{

// Titles begin with the name of the program.
juce::String titleToShow (const juce::String& title);

// Empty for the kinds whose text the caller gives.
juce::String defaultText (DialogBoxW::ButtonKind kind);

bool isConfirmed (DialogBoxW::ButtonKind button);

// The keys that press each button, at most two; the others are not valid. Return and Escape press the first
// and the last one, but among three or more only Escape does: too much may hang on the choice.
struct Shortcuts
{
    juce::KeyPress first, second;
};

std::vector<Shortcuts> shortcutsFor (const std::vector<juce::String>& buttonTexts);

} // namespace boxRules
