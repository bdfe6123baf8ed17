#include "app/tray/TrayIconAnimation.h"

namespace Tr
{

// The shortest time for a picture, in ms. Some desktops request each picture separately, and miss those that
// have been replaced by then.
static constexpr int shortest = 200;

void TrayIconAnimation::loadIcons()
{
    icons = { TrayIcon::loadIcon ("trayicon.png"), TrayIcon::loadIcon ("trayicon_connected50.png"),
              TrayIcon::loadIcon ("trayicon_connected.png") };
    trayIcon.setIcon (icons[0]);
}

void TrayIconAnimation::show (TrayState state)
{
    switch (state)
    {
        case TrayState::idle:
            return rest (0);
        case TrayState::connected:
            return rest (2);
        case TrayState::connecting:
            return play (400);
        case TrayState::waitingForUser:
            return play (shortest);
    }
}

void TrayIconAnimation::play (int period)
{
    frames = { { { 0, period }, { 1, shortest }, { 2, period }, { 1, shortest } } };
    stopAtFrame = -1;
    if (! isTimerRunning())
        startTimer (1);
}

void TrayIconAnimation::rest (int frame)
{
    if (currentFrame == frame)
    {
        stopTimer();
        stopAtFrame = -1;
        return;
    }
    if (! isTimerRunning())
        play (400);
    stopAtFrame = frame;
}

void TrayIconAnimation::timerCallback()
{
    if (currentFrame == stopAtFrame && stopAtFrame != -1)
        return stopTimer();
    currentFrame = (currentFrame + 1) % static_cast<int> (frames.size());
    const auto& [icon, milliseconds] = frames[static_cast<size_t> (currentFrame)];
    if (icons[icon] != nullptr)
        trayIcon.setIcon (icons[icon]);
    startTimer (milliseconds);
}

} // namespace Tr
