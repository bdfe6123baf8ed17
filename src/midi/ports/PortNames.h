#pragma once

#include "foundation/BString.h"

namespace Tr
{

// Turns "2- USB MIDI" into "USB MIDI". Some systems put a number before names that appear twice.
Tarv::BString stripNumberPrefix (const Tarv::BString& name);

// Removes that number and words for the direction: "Keys In 2" and "Keys Out 2" become "Keys 2".
Tarv::BString baseName (const Tarv::BString& name);

// Returns "USB Keys" for "USB Keys In" and "USB Keys Out". Empty if the names have too little in common or
// differ by a number.
Tarv::BString commonNamePart (const Tarv::BString& a, const Tarv::BString& b);

// Returns the name of the other port of a device whose input and output have different numbers. Empty for
// other devices.
Tarv::BString partnerName (const Tarv::BString& name);

// Whether this is the name of a known MIDI interface that has ports for MIDI cables.
bool isKnownInterfaceName (const Tarv::BString& name);

} // namespace Tr
