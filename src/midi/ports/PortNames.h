#pragma once

#include "foundation/BString.h"

namespace Tr
{

// "2- USB MIDI" is "USB MIDI": systems put a number before names that appear twice.
Tarv::BString stripNumberPrefix (const Tarv::BString& name);

// Without that number and without words of direction: "Keys In 2" and "Keys Out 2" are "Keys 2".
Tarv::BString baseName (const Tarv::BString& name);

// "USB Keys" for "USB Keys In" and "USB Keys Out". Empty when the names have too little in common or
// differ by a number.
Tarv::BString commonNamePart (const Tarv::BString& a, const Tarv::BString& b);

// The name of the other port, for devices whose input and output have different numbers; else empty.
Tarv::BString partnerName (const Tarv::BString& name);

// Whether the name belongs to a known MIDI interface with ports for cables.
bool isKnownInterfaceName (const Tarv::BString& name);

} // namespace Tr
