#pragma once

#include "foundation/BString.h"
#include "midi/virtual/ZMIDIFactory.h"

#include <vector>

// The rules and texts of the pages for virtual ports. They need no components.
namespace VirtualPortTexts
{

// Returns the name that other programs see. If the two sides of the port have different names, returns the
// name of the side to which other programs write.
Tarv::BString nameOf (const Tr::VirtualPort& port);

// Sorts by name, ignoring case. Ports with the same name are in the order inputs, outputs, pairs.
bool isBefore (const Tr::VirtualPort& a, const Tr::VirtualPort& b);

// Returns the name without blanks around it. Returns an empty text if a port can't have this name.
Tarv::BString usableName (const Tarv::BString& typed);

// Whether an input and an output with this name exist already. They may belong to one port or to two.
bool isTaken (const std::vector<Tr::VirtualPort>& ports, const Tarv::BString& name);

// Returns the error message for ports that could not be deleted. `names` must not be empty.
Tarv::BString textForFailed (const std::vector<Tarv::BString>& names);

} // namespace VirtualPortTexts
