#pragma once

#include "gui/pages/PortFacts.h"

#include <functional>

// Decides which ports and aliases a list offers, and in which order.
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

// Ignores case, and compares numbers by their value. So it returns 0 for "Port 1" and "port 01".
int compareNames (const Tarv::BString& a, const Tarv::BString& b);

// Returns the ports that `flags` let through and `accepts` returns true for. `accepts` may be null. Ports in
// `pinned` are always included.
std::vector<PortFacts> list (std::vector<PortFacts> all, int flags,
                             const std::function<bool (const PortFacts&)>& accepts,
                             const std::vector<Tr::MIDIAlias*>& pinned);

} // namespace PortOrder
