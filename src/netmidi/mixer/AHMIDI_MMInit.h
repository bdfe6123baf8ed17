#pragma once

#include "midi/ports/MidiManager.h"
#include "netmidi/mixer/AHMIDIFactory.h"

namespace Tr
{

// Joins the mixers to the MIDI manager and starts them with it.
class AHMIDI_MMInit : public MidiManagerInitializer
{
public:
    // The family hears the master from the start of the program on.
    AHMIDI_MMInit() { AHMIDIFactory::getInstance(); }

    void onManagerReady() override { AHMIDIFactory::getInstance()->joinManager(); }

    void onStart() override
    {
        if (auto* family = AHMIDIFactory::getInstance(); family->enabled)
            family->start();
    }
};

} // namespace Tr
