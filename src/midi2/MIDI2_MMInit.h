#pragma once

#include "midi/ports/MidiManagerInitializer.h"
#include "midi2/MIDI2Factory.h"

namespace Tr
{

// MIDI 2.0 devices need the ports to say goodbye. They are no port family of their own.
class MIDI2_MMInit : public MidiManagerInitializer
{
public:
    void onShutdown() override
    {
        if (auto* factory = MIDI2Factory::getExisting())
            factory->shutdown();
    }
};

} // namespace Tr
