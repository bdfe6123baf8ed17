#pragma once

#include "foundation/BString.h"
#include "midi/virtual/ZMIDIFactory.h"

#include <vector>

// What the pages for virtual ports decide, without their windows.
namespace VirtualPortTexts
{

// As other programs see it. A port with two names goes by that of its input.
Tarv::BString nameOf (const Tr::VirtualPort& port);

// By name, ignoring case; then inputs, outputs and pairs.
bool isBefore (const Tr::VirtualPort& a, const Tr::VirtualPort& b);

// The name without blanks around it; empty when a port can't have it.
Tarv::BString usableName (const Tarv::BString& typed);

// Whether the name is taken on both sides, by one port or by two.
bool isTaken (const std::vector<Tr::VirtualPort>& ports, const Tarv::BString& name);

// For ports that could not be deleted, of which there is at least one.
Tarv::BString textForFailed (const std::vector<Tarv::BString>& names);

} // namespace VirtualPortTexts
