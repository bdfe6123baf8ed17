#pragma once

#include "foundation/BString.h"

namespace Tr
{

struct MIDIMessage;

// Returns a text such as "Channel 2 Note On 60 Velocity 100". Anything but a complete short message is shown
// in hexadecimal.
Tarv::BString midiMessageToText (const MIDIMessage& message);

} // namespace Tr
