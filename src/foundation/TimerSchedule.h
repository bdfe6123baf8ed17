#pragma once

#include <cstdint>

namespace Tarv
{

// When a timer is due, and what follows when it is late. Works on any clock of milliseconds that it is
// handed: a call of the listener is an event between callBegins() and callEnds().
class TimerSchedule
{
public:
    struct Rules
    {
        int interval;
        bool repeat;
        bool catchUp;
    };

    void start (int64_t now, int delay)
    {
        due = now + delay;
        scheduled = true;
    }

    void cancel() { scheduled = false; }

    bool isScheduled() const { return scheduled; }

    int64_t getDue() const { return due; }

    bool isDue (int64_t now) const { return scheduled && due <= now; }

    // Before the first call: a backlog of more than a second is dropped.
    void meetLateness (int64_t now, const Rules& rules)
    {
        if (now - due > 1000 || (rules.repeat && ! rules.catchUp))
            due = now;
    }

    // From here on a start comes from the listener, or from elsewhere during its call.
    void callBegins (int64_t now)
    {
        calledFor = due;
        callBegan = now;
        scheduled = false;
    }

    // True when the next call follows at once. A single timer is scheduled afterwards only if it was
    // started meanwhile.
    bool callEnds (int64_t now, const Rules& rules)
    {
        if (scheduled || ! rules.repeat || rules.interval < 1)
            return false;

        const int64_t period = rules.interval;
        due = calledFor + period;
        scheduled = true;
        if (due > now)
            return false;
        if (rules.catchUp && now - callBegan <= period)
            return true;
        due += ((now - due) / period + 1) * period; // A listener that slow gets no call for missed periods.
        return false;
    }

private:
    int64_t due = 0;
    int64_t calledFor = 0; // the due time of the call under way
    int64_t callBegan = 0;
    bool scheduled = false;
};

} // namespace Tarv
