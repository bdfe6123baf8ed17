#pragma once

#include <juce_events/juce_events.h>

// Tells the user in the window that he needs a JACK server, for as long as none runs. Message thread.
class MidiServerAlert : private juce::Timer
{
public:
    static constexpr const char* id = "MidiServer"; // of the alert

    MidiServerAlert();
    ~MidiServerAlert() override;

private:
    void timerCallback() override;

    bool wasMissing = false; // when it looked last
    bool isShown = false;
};
