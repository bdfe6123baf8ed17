#include "qtmnp/wire/Heartbeat.h"

Heartbeat::Action Heartbeat::check (double now)
{
    const auto last = received.load();
    if (now - last <= 3 || now - lastPing < 2)
        return Action::none;

    failedPings = lastPing > last ? failedPings + 1 : 0;
    if (failedPings >= maxFailedPings)
        return Action::giveUp;
    lastPing = now;
    return Action::ping;
}

std::optional<double> Heartbeat::lastReceive() const
{
    const auto last = received.load();
    if (last == never)
        return {};
    return last;
}
