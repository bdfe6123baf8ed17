#include "gui/toolkit/look/WindowPlace.h"

#include "gui/toolkit/look/DesktopWindows.h"

#include <algorithm>
#include <utility>

using std::chrono::steady_clock;

// Nobody sizes a window and changes the scale of his desktop in the same moments.
static constexpr std::chrono::seconds sameMoments{ 3 };

static double scaleOfScreen()
{
    const auto* display = juce::Desktop::getInstance().getDisplays().getPrimaryDisplay();
    return display != nullptr ? display->scale : 1;
}

WindowPlace::WindowPlace (juce::ResizableWindow& owner) : window (owner), scale (scaleOfScreen()) {}

// JUCE 7 may look for the window too early, or read the news of its move and forget them while it waits for
// another answer of the X server.
struct WhatJuceKnows
{
    bool position, size;
};

static WhatJuceKnows askJuce (const juce::Component& window)
{
    const auto* peer = window.getPeer();
    const auto area = platform::areaOfWindow (windowIdOf (window));
    const auto believed = juce::Desktop::getInstance().getDisplays().logicalToPhysical (peer->getBounds());
    const auto isSame = [] (int a, int b) { return std::abs (a - b) <= 1; };
    return { isSame (believed.getX(), area.x) && isSame (believed.getY(), area.y),
             isSame (believed.getWidth(), area.width) && isSame (believed.getHeight(), area.height) };
}

// The last monitor may have been a larger one: what moves and sizes the window has to stay on this one.
juce::Rectangle<int> WindowPlace::fitToMonitor() const
{
    const auto* display = juce::Desktop::getInstance().getDisplays().getDisplayForRect (wanted);
    if (display == nullptr || ! window.getPeer()->getFrameSizeIfPresent() || display->userArea.isEmpty())
        return wanted;
    constexpr int roomForPanels = 40; // which JUCE doesn't know
    const auto room = roomFor (window, wanted);
    const auto& whole = display->totalArea; // A maximised window may fill it.
    if (wanted.getWidth() > whole.getWidth() || wanted.getHeight() > whole.getHeight())
        return wanted.constrainedWithin (room.reduced (roomForPanels));
    return hasScaled ? wanted.constrainedWithin (room) : wanted.withY (std::max (wanted.getY(), room.getY()));
}

void WindowPlace::appeared()
{
    isSettled = false;
    looksLeft = 12;
    calmLooks = 0;
    startTimer (50); // With JUCE 8 it stands too low by its frame until then.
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
    if (! isSettled || platform::isMinimised (windowIdOf (window)))
        return false;
    const auto now = steady_clock::now();
    if (now - std::exchange (lastChange, now) > sameMoments)
        earlier = wanted;
    wanted = window.getBounds();
    hasScaled = false;
    return true;
}

void WindowPlace::scaleChanged()
{
    const double lastScale = std::exchange (scale, scaleOfScreen());
    if (! window.isOnDesktop() || ! window.isVisible() || platform::isMinimised (windowIdOf (window)))
        return;
    const auto area = platform::areaOfWindow (windowIdOf (window));
    const auto& desktop = juce::Desktop::getInstance();
    const auto corner = desktop.getDisplays().physicalToLogical (juce::Point<int> (area.x, area.y));
    // KDE scales the windows first, and tells it afterwards.
    if (! juce::approximatelyEqual (scale, lastScale) && steady_clock::now() - lastChange < sameMoments)
        wanted.setSize (earlier.getWidth(), earlier.getHeight());
    wanted.setPosition ((corner.toFloat() / desktop.getGlobalScaleFactor()).roundToInt());
    appeared();
    hasScaled = true;
}

void WindowPlace::set (juce::Rectangle<int> bounds)
{
    wanted = bounds;
    window.setBounds (bounds);
}

void WindowPlace::timerCallback()
{
    if (! window.isOnDesktop() || ! window.isVisible() || platform::isMinimised (windowIdOf (window)))
        return disappeared();

    const auto [isKnown, isSizeKnown] = askJuce (window);
    looksAtOtherSize = isSizeKnown ? 0 : looksAtOtherSize + 1;
    if (std::exchange (takesTheirs, false))
        wanted = window.getBounds();
    if (looksAtOtherSize == 3)
    {
        // A desktop that tiles its windows decides on their size.
        platform::announcePlace (windowIdOf (window));
        takesTheirs = true;
        return startTimer (100);
    }
    if (isSettled)
    {
        // The window manager was slow, or all is well.
        if (! isKnown)
            appeared();
        else if (--looksLeft == 0)
            stopTimer();
        return;
    }

    const auto target = fitToMonitor();
    calmLooks = isKnown && window.getBounds() == target ? calmLooks + 1 : 0;
    if (calmLooks == 0)
    {
        if (! isKnown)
            window.setBounds (target.translated (0, 1)); // Else the next call would do nothing.
        window.setBounds (target);
    }

    // A window manager that insists on another place gets its way.
    isSettled = calmLooks == 3 || --looksLeft == 0;
    if (isSettled)
        looksLeft = 3;
    startTimer (isSettled ? 1000 : 100);

    // The same place has other numbers now, which are to be stored.
    if (isSettled && hasScaled && window.getBounds() == wanted)
        static_cast<juce::Component&> (window).moved();
}
