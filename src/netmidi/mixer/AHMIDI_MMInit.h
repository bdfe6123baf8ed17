#pragma once

#include "midi/ports/MidiManager.h"
#include "netmidi/mixer/AHMIDIFactory.h"

namespace Tr
{

// Registers the mixers with the MIDI manager, and starts them with it.
class AHMIDI_MMInit : public MidiManagerInitializer
{
public:
    // Creates the family at the start of the program, so that it gets all calls from the application master.
    AHMIDI_MMInit() { AHMIDIFactory::getInstance(); }

    void onManagerReady() override { AHMIDIFactory::getInstance()->joinManager(); }

    void onStart() override
    {
        if (auto* family = AHMIDIFactory::getInstance(); family->enabled)
            family->start();
    }
};

} // namespace Tr
