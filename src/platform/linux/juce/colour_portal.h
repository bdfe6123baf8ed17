#pragma once

#include "platform/linux/bus/bus.h"

#include <chrono>
#include <functional>

namespace platform
{

// The user's choice between light and dark, which desktops report over D-Bus. Use it only on the message
// thread.
class ColourPortal
{
public:
    enum class Choice
    {
        unknown,
        dark,
        light
    };

    // Waits up to `longestWait` for the first answer. `changed` is called when the choice changes later.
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
    unsigned question = 0; // number of the call whose reply is awaited; 0: none
    int socket = -1;       // -1: the message loop watches none
    Choice choice = Choice::unknown;
};

} // namespace platform
