#include "qtmnp/wire/Heartbeat.h"

Heartbeat::Action Heartbeat::check (double now)
{
    const auto last = received.load();
    if (isAsked.exchange (false))
    {
        firstAnswerDue = now + 3;
        lastPing = now;
        return Action::ping;
    }
    if (firstAnswerDue && last > *firstAnswerDue - 3)
        firstAnswerDue.reset();
    if (firstAnswerDue && now > *firstAnswerDue)
    {
        ++failedPings;
        return Action::giveUp;
    }

    if (now - last <= 3 || now - lastPing < 2)
        return Action::none;

    failedPings = lastPing > last ? failedPings + 1 : 0;
    if (failedPings >= maxFailedPings)
        return Action::giveUp;
    lastPing = now;
    return failedPings == 1 ? Action::endNotes : Action::ping;
}

std::optional<double> Heartbeat::lastReceive() const
{
    const auto last = received.load();
    if (last == never)
        return {};
    return last;
}
