#pragma once

#include "support/GuiTest.h"

// Pictures to be looked at. Without TARV_PICTURES=FOLDER in the environment nothing is written.
namespace support
{

// Calls the function in the light look, then in the dark one.
void inBothLooks (const std::function<void()>& function);

// The component in both looks at 100, 125, 150 and 200 %, as NAME-light-100.png and so on.
void keepPictures (juce::Component& component, const std::string& name);

// The same for all states of parts of a window, one part a line: at rest, under the mouse, pressed, with the
// keyboard focus, on and disabled. Each part must show something in each state.
void keepStates (const std::vector<juce::Component*>& parts, const std::string& name);

} // namespace support
