#pragma once

#include <cstdint>
#include <optional>

// Measures how late the program handles a press of the mouse. A press has a time stamp from the clock of the
// display, which can't be read. JUCE aligns that clock with the computer's clock only once, and the user can
// change the computer's clock at any time. But no press arrives before its time stamp. So the shortest delay
// that was measured counts as 0, and the others are relative to it.
//
// All times are in ms. `now` is the time of a steady clock, which can't be changed.
class PressClock
{
public:
    // Call this with the first event of the display. Further calls do nothing.
    void begin (int64_t computersTime, double now);

    double delayOf (int64_t timeOfPress, double now);

private:
    std::optional<double> start; // the computer's time when the steady clock was at 0
    std::optional<double> least;
};
