#pragma once

#include "foundation/BString.h"

namespace Tr
{

// Turns "2- USB MIDI" into "USB MIDI". Some systems put a number before names that appear twice.
Tarv::BString stripNumberPrefix (const Tarv::BString& name);

// Removes the number before the name, and words for the direction. "Keys In 2" becomes "Keys 2", and so does
// "Keys Out 2".
Tarv::BString baseName (const Tarv::BString& name);

// Returns "USB Keys" for "USB Keys In" and "USB Keys Out". Empty if the names have too little in common or
// differ by a number.
Tarv::BString commonNamePart (const Tarv::BString& a, const Tarv::BString& b);

// A few devices have an input and an output with different numbers, such as "X 1" and "X 2". Returns the name
// of the other port of such a device. Empty for all other devices.
Tarv::BString partnerName (const Tarv::BString& name);

// Whether this is the name of a known MIDI interface that has ports for MIDI cables.
bool isKnownInterfaceName (const Tarv::BString& name);

} // namespace Tr
