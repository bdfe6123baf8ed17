#pragma once

#include "foundation/BString.h"
#include "foundation/BVar.h"
#include "platform/midi_ports.h"

#include <functional>
#include <vector>

namespace Tr
{

// Each virtual port has a number of its own among those of the system, by which scripts and other programs
// know it. It belongs to the name and stays while the port is away, whoever comes meanwhile.
class SystemNumbers
{
public:
    static constexpr int last = platform::MidiPort::lastNumber;

    // Whether a port of this name is there.
    using IsThere = std::function<bool (const Tarv::BString& name)>;

    // For a port that comes. A new name gets the lowest number that is free, or else that of the port that
    // was made longest ago among those that are away. 0: they are all there.
    int take (const Tarv::BString& name, const IsThere&);

    // By name, the port that was made last at the end.
    Tarv::BVar toJSON() const;

    // Replaces all but those of ports that are there.
    void fromJSON (const Tarv::BVar&, const IsThere&);

private:
    struct Entry
    {
        Tarv::BString name;
        int number;
    };

    bool isFree (int number) const;

    std::vector<Entry> entries;
};

} // namespace Tr
