#include "gui/toolkit/look/WindowPlace.h"

#include "platform/other_windows.h"

void WindowPlace::appeared()
{
    isSettled = false;
    looksLeft = 10;
    calmLooks = 0;
    startTimer (200);
}

void WindowPlace::disappeared()
{
    isSettled = false;
    stopTimer();
}

bool WindowPlace::changed()
{
    if (! window.isOnDesktop())
        wanted = window.getBounds();
    if (! isSettled || window.isMinimised())
        return false;
    wanted = window.getBounds();
    return true;
}

void WindowPlace::set (juce::Rectangle<int> bounds)
{
    wanted = bounds;
    window.setBounds (bounds);
}

void WindowPlace::timerCallback()
{
    platform::announcePlace (
        static_cast<platform::WindowId> (reinterpret_cast<uintptr_t> (window.getWindowHandle())));
    if (window.getBounds() == wanted)
        ++calmLooks;
    else
    {
        calmLooks = 0;
        window.setBounds (wanted);
    }

    // A window manager that insists on another place gets its way.
    isSettled = calmLooks == 3 || --looksLeft == 0;
    if (isSettled)
        stopTimer();
    else
        startTimer (100);
}
