#pragma once

#include <cstdint>

// Posted messages and the hidden windows that receive them. All windows share one queue, which the
// window thread reads; anybody may post.

using HWND = struct HiddenWindow*; // Never dereferenced; null: none; no value is used twice.
using UINT = uint32_t;
using WPARAM = uintptr_t;
using LPARAM = intptr_t;

constexpr UINT WM_DEVICECHANGE = 1;
constexpr UINT WM_DISPLAYCHANGE = 2;
constexpr UINT WM_SETTINGCHANGE = 3; // lParam: what changed, a UTF-16 text in static storage
constexpr UINT WM_POWERBROADCAST = 4;
constexpr UINT WM_LBUTTONDOWN = 5;
constexpr UINT WM_LBUTTONDBLCLK = 6;
constexpr UINT WM_RBUTTONDOWN = 7;
constexpr UINT WM_RBUTTONDBLCLK = 8;
constexpr UINT WM_USER = 1024; // Numbers from here on are free for use between a window and its friends.

// wParam of WM_POWERBROADCAST
constexpr WPARAM PBT_APMSUSPEND = 1;
constexpr WPARAM PBT_APMRESUMEAUTOMATIC = 2;

// Returns at once, from any thread; true when the window exists. A null window addresses the window
// thread itself: it wakes the loop.
bool PostMessageW (HWND window, UINT message, WPARAM wParam, LPARAM lParam);

// The same number for the same name, above all others.
UINT RegisterWindowMessageW (const char16_t* name);

namespace platform
{

struct WindowMessage
{
    HWND window;
    UINT message;
    WPARAM wParam;
    LPARAM lParam;
};

// With the first window the notices about devices begin.
HWND openMessageWindow();

// Drops what is still queued for the window.
void closeMessageWindow (HWND window);

// The next message for any window, in the order of posting. False when the time ran out.
bool nextWindowMessage (WindowMessage& message, int milliseconds);

// What the system tells everybody.
void postToAllWindows (UINT message, WPARAM wParam, LPARAM lParam);

} // namespace platform
