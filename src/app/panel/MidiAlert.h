#pragma once

#include "platform/midi_ports.h"

#include <juce_events/juce_events.h>

// Tells the user in the window what this computer lacks for MIDI, as long as it does. Message thread.
class MidiAlert : private juce::Timer
{
public:
    static constexpr const char* id = "NoMidi"; // of the alert

    MidiAlert();
    ~MidiAlert() override;

private:
    void timerCallback() override;

    platform::MidiState last = platform::MidiState::there; // when it looked
    bool isShown = false;
};
