#pragma once

#include "gui/pages/PortFacts.h"

#include <functional>

// Which ports and aliases a list offers, and in which order.
namespace PortOrder
{

enum Flag
{
    showInputs = 0x1,
    showOutputs = 0x2,
    showPorts = 0x4,
    showAliases = 0x8,
    sortInputsFirst = 0x400,
    sortOutputsFirst = 0x800
};

// Ignoring case, with numbers by their value. 0 for "Port 1" and "port 01".
int compareNames (const Tarv::BString& a, const Tarv::BString& b);

// The filter, if any, is asked for each one that the flags let through. Pinned ones are listed in any case.
std::vector<PortFacts> list (std::vector<PortFacts> all, int flags,
                             const std::function<bool (const PortFacts&)>& accepts,
                             const std::vector<Tr::MIDIAlias*>& pinned);

} // namespace PortOrder
