#pragma once

#include <cstdint>
#include <optional>

// Tells how late the program hears of a press of the mouse. A press has the time of the display, whose clock
// nobody else can read: JUCE fits it to the computer's once, which people set whenever they like. But no
// press comes before its time, so the one that came soonest came at once, and measures all others.
//
// All times are in milliseconds, and "now" is that of a clock that nobody sets.
class PressClock
{
public:
    // With the first event of the display. Each further call does nothing.
    void begin (int64_t computersTime, double now);

    double delayOf (int64_t timeOfPress, double now);

private:
    std::optional<double> start; // the computer's time when the steady clock was at 0
    std::optional<double> least;
};
