#pragma once

#include "gui/toolkit/boxes/BAlertWindowInfo.h"
#include "gui/toolkit/boxes/BoxWindow.h"

// A box from the moment it is asked for until it has answered. One is on screen at a time, the others wait:
// of several only the last would take clicks, wherever the desktop puts it.
//
// The message thread owns it: first a message to that thread does, then the line of those that wait, then
// JUCE, with the modal state of the window.
class BoxOnScreen : public std::enable_shared_from_this<BoxOnScreen>
{
public:
    // Any thread. The answer comes on the message thread, once; never when the message loop ends before.
    static void show (const BAlertWindowInfo& description, BAlertWindowInfo::Answer answer);

    // Any thread. See DialogBoxW::closeDialogs.
    static bool close (const juce::String& dialogId);

    BoxOnScreen (const BAlertWindowInfo& description, BAlertWindowInfo::Answer answerFunction);
    ~BoxOnScreen();

    BoxOnScreen (const BoxOnScreen&) = delete;
    BoxOnScreen& operator= (const BoxOnScreen&) = delete;

    class CloserAtExit;

private:
    using Window = juce::Component::SafePointer<BoxWindow>;

    bool isSettled() const; // Nobody needs its answer any more.
    void open();
    void closed (DialogBoxW::ButtonKind button);

    static void openNext();

    static void closeMarkedWindows();

    // Message thread only. They may be null, and go while others are closed.
    static std::vector<Window> findWindows (bool (*isWanted) (const BoxOnScreen&));

    const BAlertWindowInfo info;
    const BAlertWindowInfo::Answer answer;
    Window window;               // JUCE deletes it.
    bool closeRequested = false; // Guarded by the list's lock.
};
