#pragma once

#include "foundation/BString.h"

#include <vector>

namespace Tr
{

class MidiDeviceDescriptor;

// Aliases that a port family keeps for its ports. Their names are a prefix and a number: "Network 1" is the
// first device, "Network 2" the second. They are off until they are enabled. Not used yet.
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
    // Whether inputs and outputs have numbers of their own. Otherwise the two ports of a device share one.
    bool numberSeparately = false;
    Tarv::BString prefix;

    // Assigns an alias to each port. Automatic aliases that are left over lose their port.
    void update (const Ports& inputs, const Ports& outputs) const;

    // Whether the name is the prefix, a blank and a number.
    bool isAutoAliasName (const Tarv::BString& name) const;

    // Returns which input and output belong to the same device, in the order of their numbers.
    std::vector<Pair> pairPorts (const Ports& inputs, const Ports& outputs) const;

private:
    void assign (int number, const MidiDeviceDescriptor* port) const;
};

} // namespace Tr
