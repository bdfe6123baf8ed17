#pragma once

#include "foundation/BString.h"
#include "foundation/BTimer.h"
#include "foundation/Clock.h"
#include "foundation/system/HotplugWatcher.h"

#include <atomic>
#include <cstdint>
#include <optional>

// Logs when this computer is so busy that the program stands still for a moment. Otherwise, the log of a
// stuttering evening would only blame the network, because the peers are heard late.
//
// The program also stands still if it was paused by Ctrl+Z or a debugger.
class StandstillWatch : private Tarv::BTimer::Listener, private Tr::HotplugWatcher::Listener
{
public:
    static constexpr int interval = 500; // in ms

    StandstillWatch();
    ~StandstillWatch() override;

    // Finds out how long the program stood still. It has no timer, so that tests can call it.
    class Checks
    {
    public:
        // Call this after each interval. Returns a line for the log, at most one a minute.
        Tarv::BString check (Tarv::Time now);

        // The time until the next check doesn't count.
        void skip() { lastCheck.reset(); }

    private:
        // Since the last line
        int count = 0;
        Tarv::Duration total{};
        std::optional<Tarv::Time> lastCheck, lastLine;
    };

private:
    void onTimer (Tarv::BTimer*) override;
    void onHotplug (int32_t kind) override;

    int32_t getHotplugKinds() override { return Tr::HotplugWatcher::suspend | Tr::HotplugWatcher::resume; }

    // Programs also stand still for a moment before the computer sleeps, and after that.
    std::atomic<bool> isAsleep{ false }, hasSlept{ false };

    Checks checks;
    Tarv::BTimer timer; // with a thread of its own, because others wait for listeners
};
