#pragma once

#include <functional>
#include <memory>

namespace platform
{

// Calls a function when the mouse's "back" button is pressed over a window, which JUCE 7 does not notice. It
// lives on the message thread, and no longer than the window; the ID is the native handle.
class BackButton
{
public:
    BackButton (unsigned long window, std::function<void()> pressed);
    ~BackButton();

    BackButton (const BackButton&) = delete;
    BackButton& operator= (const BackButton&) = delete;

private:
    class Implementation;
    const std::unique_ptr<Implementation> implementation;
};

} // namespace platform
