#pragma once

#include "midi/ports/MidiManager.h"
#include "midi/system/HardwareFactory.h"

namespace Tr
{

// Joins the computer's MIDI devices to the MIDI manager.
class Hardware_MMInit : public MidiManagerInitializer
{
public:
    void onManagerReady() override { MidiManager::getExisting()->addFactory (HardwareFactory::instance()); }
};

} // namespace Tr
