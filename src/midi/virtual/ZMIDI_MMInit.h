#pragma once

#include "midi/ports/MidiManager.h"
#include "midi/virtual/ZMIDIFactory.h"

namespace Tr
{

// Joins the virtual ports to the MIDI manager.
class ZMIDI_MMInit : public MidiManagerInitializer
{
public:
    void onManagerReady() override { MidiManager::getExisting()->addFactory (ZMIDIFactory::instance()); }
};

} // namespace Tr
