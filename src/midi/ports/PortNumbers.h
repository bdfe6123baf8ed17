#pragma once

#include "foundation/BString.h"
#include "midi/ports/MidiDeviceDescriptor.h"

#include <map>
#include <span>
#include <tuple>
#include <vector>

namespace Tr
{

// Tells ports of one name apart, in one direction of a family. A port keeps its number while others come and
// go, and gets it back after it was away, unless another one has it by then.
class PortNumbers
{
public:
    using Ports = std::span<MidiDeviceDescriptor*>;

    // Sorts the ports by name and numbers them. None is null.
    void assign (Ports ports);

    // Which of several ports of one name has which number, for the settings: what is restored counts as if
    // these ports had been there, and no others. False when that is so already.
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
