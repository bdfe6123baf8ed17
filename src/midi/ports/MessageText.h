#pragma once

#include "foundation/BString.h"

namespace Tr
{

struct MIDIMessage;

// "Channel 2 Note On 60 Velocity 100"; in hexadecimal what is no complete short message.
Tarv::BString midiMessageToText (const MIDIMessage& message);

} // namespace Tr
