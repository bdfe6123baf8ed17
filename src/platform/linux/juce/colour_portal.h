#pragma once

#include "platform/linux/bus/bus.h"

#include <chrono>
#include <functional>

namespace platform
{

// The user's choice between light and dark, which desktops tell over D-Bus. It lives on the message thread.
class ColourPortal
{
public:
    enum class Choice
    {
        unknown,
        dark,
        light
    };

    // Waits this long for the first answer. `changed` is called for every later one.
    ColourPortal (std::chrono::milliseconds longestWait, std::function<void()> changed);
    ~ColourPortal();

    ColourPortal (const ColourPortal&) = delete;
    ColourPortal& operator= (const ColourPortal&) = delete;

    Choice getChoice() const { return choice; }

private:
    void handleEvents();
    void handleMessage (DBusMessage& message);
    void stopWatching();

    const std::function<void()> changed;
    const Bus bus = Bus::ofSession();
    unsigned question = 0; // The number of the message whose reply is awaited.
    int socket = -1;       // While the message loop watches it.
    Choice choice = Choice::unknown;
};

} // namespace platform
