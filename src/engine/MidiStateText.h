#pragma once

#include "foundation/BString.h"
#include "platform/midi_ports.h"

namespace Tr
{

// Returns what this computer lacks for MIDI, to be shown wherever the user looks for ports. Empty if nothing
// is missing.
Tarv::BString getTextOf (platform::MidiState);

} // namespace Tr
