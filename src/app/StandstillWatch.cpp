#include "app/StandstillWatch.h"

#include "foundation/ErrorMessageCallback.h"

#include <utility>

using Tarv::BString;

StandstillWatch::StandstillWatch() : timer ("Standstill", this, interval, true, "Standstill")
{
    timer.catchUp = false;
    timer.start();
    Tr::HotplugWatcher::instance()->addListener (this);
}

StandstillWatch::~StandstillWatch()
{
    if (auto* const watcher = Tr::HotplugWatcher::getExisting())
        watcher->removeListener (this);
    timer.stopAndWait();
}

void StandstillWatch::onHotplug (int32_t kind)
{
    hasSlept = true;
    isAsleep = kind == Tr::HotplugWatcher::suspend;
}

void StandstillWatch::onTimer (Tarv::BTimer*)
{
    if (isAsleep || hasSlept.exchange (false))
        checks.skip();
    if (const auto text = checks.check (Tarv::Clock::now()); ! text.isEmpty())
        Tarv::logInfo (text);
}

BString StandstillWatch::Checks::check (Tarv::Time now)
{
    const auto late = now - std::exchange (lastCheck, now).value_or (now) - Tarv::Duration (interval);
    if (late >= 1s)
    {
        ++count;
        total += late;
    }
    if (count == 0 || (lastLine && now - *lastLine < 1min))
        return {};
    lastLine = now;
    const auto times = std::exchange (count, 0);
    return BString::format ("The program stood still for %.1f s%s, because this computer was too busy, or "
                            "the program was paused. "
                            "Notes may have come late.",
                            std::chrono::duration<double> (std::exchange (total, {})).count(),
                            times == 1 ? "" : BString::format (" in all, %d times", times).c_str());
}
