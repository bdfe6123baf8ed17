#pragma once

#include "gui/toolkit/boxes/BAlertWindowInfo.h"
#include "gui/toolkit/boxes/BoxWindow.h"

// A dialog box, from the request until its answer. Only one box is on screen at a time and the others wait,
// because only the last of several boxes would accept clicks.
//
// The message thread owns it. It is held first by a message to that thread, then by the queue of waiting
// boxes, then by JUCE's modal state of the window.
class BoxOnScreen : public std::enable_shared_from_this<BoxOnScreen>
{
public:
    // Thread-safe. `answer` is called once, on the message thread. If the message loop ends before, it is
    // never called.
    static void show (const BAlertWindowInfo& description, BAlertWindowInfo::Answer answer);

    // Thread-safe. See DialogBoxW::closeDialogs.
    static bool close (const juce::String& dialogId);

    BoxOnScreen (const BAlertWindowInfo& description, BAlertWindowInfo::Answer answerFunction);
    ~BoxOnScreen();

    BoxOnScreen (const BoxOnScreen&) = delete;
    BoxOnScreen& operator= (const BoxOnScreen&) = delete;

    class CloserAtExit;

private:
    using Window = juce::Component::SafePointer<BoxWindow>;

    bool isSettled() const; // whether its answer isn't needed any more
    void open();
    void closed (DialogBoxW::ButtonKind button);

    static void openNext();

    static void closeMarkedWindows();

    // Message thread only. The windows may be null, and may be deleted while others are closed.
    static std::vector<Window> findWindows (bool (*isWanted) (const BoxOnScreen&));

    const BAlertWindowInfo info;
    const BAlertWindowInfo::Answer answer;
    Window window;               // JUCE deletes it
    bool closeRequested = false; // guarded by the lock of the list of all boxes
};
