#pragma once

#include "gui/toolkit/boxes/DialogBoxW.h"

#include <vector>

// The rules for dialog boxes that need no window.
namespace boxRules
{

// Returns the title with the name of the program in front.
juce::String titleToShow (const juce::String& title);

// Returns an empty text for the kinds whose text the caller provides.
juce::String defaultText (DialogBoxW::ButtonKind kind);

bool isConfirmed (DialogBoxW::ButtonKind button);

// The keys that press each button, at most two. Unused ones are invalid. Return presses the first button and
// Escape the last. With three or more buttons, Return presses none, because the choice may be important.
struct Shortcuts
{
    juce::KeyPress first, second;
};

std::vector<Shortcuts> shortcutsFor (const std::vector<juce::String>& buttonTexts);

} // namespace boxRules
