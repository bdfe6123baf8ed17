#pragma once

#include <cstdint>
#include <string>
#include <vector>

// The windows of all programs on the desktop. Texts are UTF-8. Thread-safe. Without a display there are no
// windows.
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

// Returns the top-level windows, or all windows inside `parent`. Each window comes before those inside it,
// and the front one is the first.
std::vector<WindowId> childWindows (WindowId parent = 0);

// Unknown fields stay empty. All are empty if the window is gone.
WindowDescription describeWindow (WindowId window);

// Whether the user has minimised the window. `visible` doesn't tell this, because on some desktops it is true
// for minimised windows, and false for windows on other workspaces.
bool isMinimised (WindowId window);

// Whether the window is minimised to an icon. Desktops that tile their windows also report a tab as minimised
// while another tab covers it. For such a tab, this returns false.
bool isIcon (WindowId window);

// Restores a top-level window if it is minimised, and brings it to the front. Waits up to 1 s for that.
// Returns false if the window isn't in front by then, or if there is no window manager.
bool activateWindow (WindowId window);

// Returns the window with the keyboard focus, which may be inside another one, or 0.
WindowId windowWithKeyboard();

// Call this to return the focus to the window that had it before. It doesn't bring a window to the front.
void giveKeyboardTo (WindowId window);

struct WindowArea
{
    int x = 0, y = 0, width = 0, height = 0;
};

// Returns the window's area on the screen, in pixels and without its frame. All 0 if the window is gone.
WindowArea areaOfWindow (WindowId window);

// Sends the window's program the position of the window, as window managers do. JUCE 7 reads events while it
// waits for an answer of the X server, but handles them only when another event comes. Call this to make it
// handle them.
void announcePlace (WindowId window);

} // namespace platform
