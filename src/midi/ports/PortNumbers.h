#pragma once

#include "foundation/BString.h"
#include "midi/ports/MidiDeviceDescriptor.h"

#include <map>
#include <span>
#include <tuple>
#include <vector>

namespace Tr
{

// Gives numbers to ports that have the same name, within one family and direction. A port keeps its number
// while others come and go. When it returns after an absence, it gets its number back, unless another port
// has it by then.
class PortNumbers
{
public:
    using Ports = std::span<MidiDeviceDescriptor*>;

    // Sorts the ports by name and numbers them. None may be null.
    void assign (Ports ports);

    // `listShared` returns the numbers of all ports that share a name, so that they can be stored in the
    // settings. A port with a number above 1 stays in this list when no other port has its name any more.
    // `restore` replaces all known numbers by the stored ones. It returns false if nothing changed.
    struct Known
    {
        Tarv::BString name, portId, interfaceId;
        int number = 0;
    };

    std::vector<Known> listShared() const;
    bool restore (const std::vector<Known>&);

    // Forgets the numbers of a port, so that it is numbered like one that was never seen.
    void forget (const Tarv::BString& portId);

private:
    using Key = std::tuple<Tarv::BString, Tarv::BString, Tarv::BString>; // name, port and interface

    static Key keyOf (const MidiDeviceDescriptor& port);
    void number (Ports alike);

    std::map<Key, int> known; // of ports that have identifiers
};

} // namespace Tr
