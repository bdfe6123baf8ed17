#pragma once

#include "midi/ports/MidiManager.h"
#include "midi/winmm/MidiWinFactory.h"

namespace Tr
{

// Joins the computer's MIDI devices to the MIDI manager.
class MidiPortWin_MMInit : public MidiManagerInitializer
{
public:
    void onManagerReady() override { MidiManager::getExisting()->addFactory (MidiWinFactory::instance()); }
};

} // namespace Tr
