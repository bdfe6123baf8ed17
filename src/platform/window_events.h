#pragma once

#include <functional>
#include <memory>

namespace platform
{

// Tells what happens to a window and JUCE 7 does not notice. It lives on the message thread, and no longer
// than the window; the ID is the native handle.
class WindowEvents
{
public:
    enum class Event
    {
        backButton,   // of the mouse, pressed over the window
        shown,        // It has come to the screen, perhaps some time after it was asked for.
        stateChanged, // It was minimised, for example, or is back.
        uncovered     // Parts of it have to be painted, although nothing in it has changed.
    };

    WindowEvents (unsigned long window, std::function<void (Event)> onEvent);
    ~WindowEvents();

    WindowEvents (const WindowEvents&) = delete;
    WindowEvents& operator= (const WindowEvents&) = delete;

private:
    class Implementation;
    const std::unique_ptr<Implementation> implementation;
};

} // namespace platform
