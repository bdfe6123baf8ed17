#pragma once

#include "foundation/BString.h"
#include "foundation/BVar.h"
#include "platform/midi_ports.h"

#include <functional>
#include <vector>

namespace Tr
{

// The numbers of the virtual ports in the system, by which scripts and other programs know them. A number
// belongs to the port's name. It stays reserved while the port is absent, as long as other numbers are free.
class SystemNumbers
{
public:
    static constexpr int last = platform::MidiPort::lastNumber;

    // Whether a port with this name is present.
    using IsThere = std::function<bool (const Tarv::BString& name)>;

    // Returns the number for a port that is being created. A new name gets the lowest number that is free. If
    // none is free, it takes over the number of an absent port: the one that was created longest ago. Returns
    // 0 if all ports are present.
    int take (const Tarv::BString& name, const IsThere&);

    // Returns an object that maps names to numbers. The port that was created last is at the end.
    Tarv::BVar toJSON() const;

    // Replaces all numbers except those of present ports.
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
