#pragma once

#include "foundation/BString.h"

#include <vector>

namespace Tr
{

// What the alias manager needs of the port tables. The MIDI manager implements it and makes itself known
// with MIDIAliasManager::setPortTables.
class MidiPortTables
{
public:
    struct Port
    {
        Tarv::BString displayName;
        bool isPresent;
    };

    virtual ~MidiPortTables() = default;

    // Binds all aliases to their ports, unless they are, then opens and closes ports as the aliases request
    // it. Called without the lock.
    virtual void updateAllAliases() = 0;

    // Every entry of one direction in table order, but for the emptied ones. Doesn't refresh.
    virtual std::vector<Port> listPorts (bool isInput) = 0;

    // Index of the port of the other direction that belongs to the same device, or -1.
    virtual int findPartnerPort (int index, bool isInput) = 0;
};

} // namespace Tr
