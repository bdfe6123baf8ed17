#pragma once

#include "foundation/BString.h"

namespace Tr
{

class MIDIAlias;

// Returns the port that a user means by a typed text: a whole name as -list shows it, or a part that only one
// name has. Otherwise returns null and logs an error, which names the ports that fit.
MIDIAlias* findPortByTypedName (const Tarv::BString& word, int direction);

} // namespace Tr
