#pragma once

#include "support/GuiTest.h"

// Pictures for people to look at. They are written only if TARV_PICTURES=FOLDER is in the environment.
namespace support
{

// Calls the function in the light look, then in the dark one.
void inBothLooks (const std::function<void()>& function);

// Writes pictures of the component in both looks at 100, 125, 150 and 200 %, as NAME-light-100.png and so on.
void keepPictures (juce::Component& component, const std::string& name);

// Writes such pictures of parts of a window, one part on each line, in all states: at rest, under the mouse,
// pressed, with the keyboard focus, on and disabled. Expects that each part shows something in each state.
void keepStates (const std::vector<juce::Component*>& parts, const std::string& name);

} // namespace support
