#pragma once

#include "foundation/BString.h"
#include "gui/toolkit/look/WindowPlace.h"
#include "gui/toolkit/window/BContentBase.h"
#include "platform/painting_pace.h"
#include "platform/window_events.h"

#include <atomic>

// The program's main window. It starts its content, remembers its place and whether it was hidden, and can be
// shown and hidden by any thread; all else belongs to the message thread. Closing it only minimises it.
class BWindow : public juce::DocumentWindow, private juce::Timer, private juce::AsyncUpdater
{
public:
    // The first one that was made, while it lives.
    static BWindow* mainWindow;

    // Not on screen before startUp().
    explicit BWindow (const juce::String& title);
    ~BWindow() override;

    // Makes the content and starts it, then shows the window or, when it was hidden at the program's last
    // end, puts it away. When the content refuses, the program ends.
    void startUp();

    bool backButtonPressed();
    void suspend();
    void resume();

    // Any thread. Of several requests the last one counts.
    void setShown (bool shown);

    // Shows the window in the middle of the main monitor, no larger than that. Any thread.
    void requestShowCentred();

    void bringToFront();

    // What the program shows by itself comes in front of all others, but whoever works in another program
    // keeps the keyboard there. The three above are for the user's own wishes, and take it.
    void showWithoutKeyboard();

    // Minimises it. What its buttons do, and the start after an end at which it was hidden.
    virtual void putAway();

    // Where the window's state is kept, once the content has set it: a section of the settings, and what the
    // keys of its place begin with.
    Tarv::BString settingsSection, boundsKeyPrefix;

    // A hidden or minimised window leaves the taskbar too, when something else brings it back. One that could
    // not be put away before, and that nobody has used since, is so now.
    void setHideFromTaskbarWhenHidden (bool hides);

    // It can't be made smaller than that. In units of the program: at 200 % these are twice as many pixels.
    void setSmallestSize (int width, int height);

    // As the desktop says. JUCE's own counts a window on another workspace too.
    bool isMinimised() const;

    // The user sees it and works with it.
    bool isInFront() const;

    // Escape goes back. Every key arrives here that nobody took, also when nothing has the keyboard.
    bool keyPressed (const juce::KeyPress& key) override;
    void mouseDown (const juce::MouseEvent& press) override; // Also in the content, as the next.
    void mouseWheelMove (const juce::MouseEvent& turn, const juce::MouseWheelDetails& details) override;
    void closeButtonPressed() override;
    void minimiseButtonPressed() override;
    void resized() override;
    void moved() override;
    void visibilityChanged() override;
    void parentSizeChanged() override;
    void parentHierarchyChanged() override;
    int getDesktopWindowStyleFlags() const override;

protected:
    virtual std::unique_ptr<BContentBase> createContent() = 0;

private:
    enum Request
    {
        none,
        show,
        hide,
        showCentred
    };

    void startContent();
    void appear();
    void finishTyping();
    void centreOnMainMonitor();

    void timerCallback() override;
    void handleAsyncUpdate() override;

    void handle (platform::WindowEvents::Event event);
    void noteMinimised (bool minimised);
    void updateTaskbar();
    void storeHidden();

    void storeBounds();

    // The window manager gets JUCE's limits as they are, and takes them for pixels.
    struct Limits : juce::ComponentBoundsConstrainer
    {
        void checkBounds (juce::Rectangle<int>& bounds, const juce::Rectangle<int>& previous,
                          const juce::Rectangle<int>& area, bool isTop, bool isLeft, bool isBottom,
                          bool isRight) override;
        void update();

        int width = 0, height = 0;
    };

    Limits limits;
    std::unique_ptr<platform::WindowEvents> events; // Of the native window, which can be replaced.
    BContentBase* content = nullptr;                // Owned by JUCE's window.
    std::atomic<Request> request{ none };
    bool postStartPending = false;
    bool isNotedMinimised = false; // Or it was to be, on a desktop that can't, and nobody has used it since.
    bool isIcon = false;           // as the desktop has said last
    bool hideFromTaskbarWhenHidden = false;
    bool isOnTaskbar = true;
    WindowPlace place{ *this };
    platform::PaintingPace paintingPace{ *this };
};
