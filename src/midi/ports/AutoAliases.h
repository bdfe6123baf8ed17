#pragma once

#include "foundation/BString.h"

#include <vector>

namespace Tr
{

class MidiDeviceDescriptor;

// Aliases that a port family keeps for its ports, named by a prefix and a number: "Network 1" is its
// first device, "Network 2" its second. They are off until somebody switches them on. Nothing calls this yet.
class AutoAliases
{
public:
    using Ports = std::vector<const MidiDeviceDescriptor*>;

    struct Pair
    {
        const MidiDeviceDescriptor* input; // either may be null
        const MidiDeviceDescriptor* output;
    };

    bool enabled = false;
    bool numberSeparately = false; // inputs and outputs each alone, not as pairs
    Tarv::BString prefix;

    // Gives every port its alias, and takes the ports from aliases that are left over.
    void update (const Ports& inputs, const Ports& outputs) const;

    // The prefix, a blank and a number.
    bool isAutoAliasName (const Tarv::BString& name) const;

    // Which input and output belong together, in the order of their numbers.
    std::vector<Pair> pairPorts (const Ports& inputs, const Ports& outputs) const;

private:
    void assign (int number, const MidiDeviceDescriptor* port) const;
};

} // namespace Tr
