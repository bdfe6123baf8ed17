#pragma once

#include "platform/other_windows.h"

#include <functional>

// The display that the program's own windows are on.
namespace platform
{

// Whether there is one that lets this program in.
bool hasDisplay();

// Without this the process ends at once when the display goes. With it the function is called, on any thread,
// and the program can end in order. Message thread, once windows are possible.
void outliveDisplay (std::function<void()> displayLost);

// Gives a window of this program its place on the taskbar, or takes it away. For window managers that have
// one.
void showOnTaskbar (WindowId window, bool shown);

} // namespace platform
