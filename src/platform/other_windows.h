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

// The user has put it away. Some desktops leave it where it is, but for its picture; and they don't show
// windows that are on another workspace, which are not minimised.
bool isMinimised (WindowId window);

// Minimised to an icon. Desktops that tile their windows call a tab behind others minimised, too, and on
// another workspace it isn't even there.
bool isIcon (WindowId window);

// Restores a top-level window when it is minimised and brings it to the front. True once it is there, which
// takes a window manager.
bool activateWindow (WindowId window);

// The window that gets the keys, which may lie inside of another one; 0 when none does.
WindowId windowWithKeyboard();

// For what had the keyboard before: nothing comes to the front.
void giveKeyboardTo (WindowId window);

struct WindowArea
{
    int x = 0, y = 0, width = 0, height = 0;
};

// Where the window is on the screen now, in pixels and without its frame. All 0 when it has gone.
WindowArea areaOfWindow (WindowId window);

// Tells the window's program where the window is, as window managers do. JUCE 7 reads events while it waits
// for an answer of the X server, and handles them only when another one comes.
void announcePlace (WindowId window);

} // namespace platform
