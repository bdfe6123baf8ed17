#pragma once

#include "foundation/BString.h"

#include <vector>

namespace Tr
{

// What the alias manager needs of the port tables. The MIDI manager implements it and registers itself with
// MIDIAliasManager::setPortTables.
class MidiPortTables
{
public:
    struct Port
    {
        Tarv::BString displayName;
        bool isPresent;
    };

    virtual ~MidiPortTables() = default;

    // Binds all aliases to their ports if anything has changed. Then opens and closes ports as the aliases
    // request it. Call this without a lock.
    virtual void updateAllAliases() = 0;

    // Returns every entry of one direction in the order of the table, except emptied ones. Doesn't refresh
    // the tables.
    virtual std::vector<Port> listPorts (bool isInput) = 0;

    // Returns the index of the port of the other direction that belongs to the same device, or -1.
    virtual int findPartnerPort (int index, bool isInput) = 0;
};

} // namespace Tr
