#include "gui/toolkit/panels/DelayedRebuild.h"

#include <utility>

DelayedRebuild::DelayedRebuild (std::function<void()> rebuildFunction, int delayMs, Delay whatRequestsDo) :
    rebuild (std::move (rebuildFunction)),
    delay (delayMs),
    kind (whatRequestsDo)
{
}

DelayedRebuild::~DelayedRebuild()
{
    cancelPendingUpdate();
}

void DelayedRebuild::requestNow()
{
    startTimer (1);
}

void DelayedRebuild::handleAsyncUpdate()
{
    if (kind == Delay::startsAnew || ! isTimerRunning())
        startTimer (delay);
}

void DelayedRebuild::timerCallback()
{
    stopTimer();
    rebuild();
}
