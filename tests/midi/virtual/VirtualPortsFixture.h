#pragma once

#include "midi/ports/ManagerFixture.h"
#include "midi/virtual/ZMIDIFactory.h"

namespace Tr
{

// A running MIDI manager with the family of virtual ports.
class VirtualPortsFixture : public ManagerFixture
{
protected:
    VirtualPortsFixture()
    {
        manager.addFactory (&factory);
        manager.setStopped (false);
    }

    ~VirtualPortsFixture() override { delete &factory; }

    ZMIDIFactory& factory = *ZMIDIFactory::instance();
};

} // namespace Tr
