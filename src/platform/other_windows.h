#pragma once

#include <cstdint>
#include <string>
#include <vector>

// The windows of all programs on the desktop. Texts are UTF-8. Every function may be called on any thread;
// without a display there are no windows.
namespace platform
{

using WindowId = uint32_t; // 0 is no window.

struct WindowDescription
{
    std::string className, title;
    std::string program; // Full path; known for top-level windows only.
    bool visible = false;
    bool minimised = false;
    bool owned = false; // by another window, as dialogs are
};

// The top-level windows, or everything inside of one window: each before what it holds, the front one first.
std::vector<WindowId> childWindows (WindowId parent = 0);

// Fields stay empty when unknown, all of them when the window has gone.
WindowDescription describeWindow (WindowId window);

// Restores a top-level window when it is minimised and brings it to the front. True once it is there, which
// takes a window manager.
bool activateWindow (WindowId window);

// Tells the window's program to look where the window is. JUCE 7 may have looked too early, or have read the
// news and forgotten it while it waited for another answer of the X server.
void announcePlace (WindowId window);

} // namespace platform
