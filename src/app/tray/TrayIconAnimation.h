#pragma once

#include "app/tray/TrayIcon.h"
#include "app/tray/TrayState.h"

#include <array>

namespace Tr
{

// Shows a state by the tray icon: a still picture, or a blinking one while something is in progress. Use it
// on the message thread only.
class TrayIconAnimation : private juce::Timer
{
public:
    explicit TrayIconAnimation (TrayIcon& icon) : trayIcon (icon) {}

    // Loads the pictures and shows the first one.
    void loadIcons();

    // If the icon is blinking and the new state has a still picture, it blinks on until it has reached this
    // picture.
    void show (TrayState state);

private:
    struct Frame
    {
        size_t icon;
        int milliseconds;
    };

    void play (int period);
    void rest (int frame);
    void timerCallback() override;

    TrayIcon& trayIcon;
    std::array<TrayIcon::Picture, 3> icons; // not connected, half way, connected
    std::array<Frame, 4> frames{};
    int currentFrame = -1, stopAtFrame = -1; // -1: none
};

} // namespace Tr
