#pragma once

#include "foundation/BString.h"
#include "midi/ports/MidiDeviceDescriptor.h"

#include <map>
#include <span>
#include <tuple>
#include <vector>

namespace Tr
{

// Numbers the ports of one family and direction that have the same name. A port keeps its number while others
// come and go. When it returns after an absence, it gets its number back, unless another port has it by then.
class PortNumbers
{
public:
    using Ports = std::span<MidiDeviceDescriptor*>;

    // Sorts the ports by name and numbers them. None may be null.
    void assign (Ports ports);

    // The numbers of ports that share a name, for the settings. `restore` replaces all numbers that are known
    // so far. It returns false if nothing changed.
    struct Known
    {
        Tarv::BString name, portId, interfaceId;
        int number = 0;
    };

    std::vector<Known> listShared() const;
    bool restore (const std::vector<Known>&);

private:
    using Key = std::tuple<Tarv::BString, Tarv::BString, Tarv::BString>; // name, port and interface

    static Key keyOf (const MidiDeviceDescriptor& port);
    void number (Ports alike);

    std::map<Key, int> known; // of ports that have identifiers
};

} // namespace Tr
