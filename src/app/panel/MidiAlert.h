#pragma once

#include "platform/midi_ports.h"

#include <juce_events/juce_events.h>

// Shows an alert in the window as long as this computer lacks something for MIDI. Lives on the message
// thread.
class MidiAlert : private juce::Timer
{
public:
    static constexpr const char* id = "NoMidi"; // of the alert

    MidiAlert();
    ~MidiAlert() override;

private:
    void timerCallback() override;

    platform::MidiState last = platform::MidiState::there; // when the timer last called
    bool isShown = false;
};
