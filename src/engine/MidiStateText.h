#pragma once

#include "foundation/BString.h"
#include "platform/midi_ports.h"

namespace Tr
{

// Tells the user, wherever he looks for ports, what this computer lacks for MIDI. Empty when nothing is
// missing.
Tarv::BString getTextOf (platform::MidiState);

} // namespace Tr
