#pragma once

#include "midi/ports/MidiManagerInitializer.h"
#include "midi2/MIDI2Factory.h"

namespace Tr
{

// Ends the MIDI 2.0 devices while the ports are still open, because the devices send a last message. Adds no
// port family to the MIDI manager.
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
