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

    // A still picture is shown only when its turn comes, so that blinking never stops half way.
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
