#pragma once

#include <cstdint>

// Posted messages and the hidden windows that receive them. All windows share one queue, which the
// window thread reads; anybody may post.
namespace platform
{

using MessageWindow = struct HiddenWindow*; // Never dereferenced; null: none; no value is used twice.

// What the system tells.
constexpr uint32_t devicesChanged = 1;
constexpr uint32_t displaysChanged = 2;
constexpr uint32_t settingChanged = 3; // extra: what changed, a UTF-16 text in static storage
constexpr uint32_t powerChanged = 4;   // detail: one of the following two
constexpr uintptr_t suspending = 1;
constexpr uintptr_t resumed = 2;

// Numbers from here on are free for use between a window and its friends.
constexpr uint32_t firstFreeMessage = 1024;

struct WindowMessage
{
    MessageWindow window;
    uint32_t message;
    uintptr_t detail;
    intptr_t extra;
};

// With the first window the notices about devices begin.
MessageWindow openMessageWindow();

// Drops what is still queued for the window.
void closeMessageWindow (MessageWindow window);

// Returns at once, from any thread; true when the window exists. A null window addresses the window
// thread itself: it wakes the loop.
bool postMessage (MessageWindow window, uint32_t message, uintptr_t detail, intptr_t extra);

// What the system tells everybody.
void postToAllWindows (uint32_t message, uintptr_t detail, intptr_t extra);

// The next message for any window, in the order of posting. False when the time ran out.
bool nextWindowMessage (WindowMessage& message, int milliseconds);

} // namespace platform
