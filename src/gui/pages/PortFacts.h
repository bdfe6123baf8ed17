#pragma once

#include "foundation/BString.h"
#include "midi/ports/MidiManager.h"

#include <cstdint>
#include <vector>

// What the pages show of an alias, which may stand for a port itself, as it was at one moment.
struct PortFacts
{
    Tr::MIDIAlias* alias = nullptr; // Stays valid, and tells which one it is.
    int direction = 0;
    Tarv::BString name, device;
    uint32_t flags = 0;
    int32_t familyCode = 0;
    int activeRequesters = 0, passiveRequesters = 0;
    Tr::MidiManager::AliasPortState state = Tr::MidiManager::noAlias;
    bool isKnown = false; // The MIDI manager has an entry for its port,
    bool isPresent = false;

    bool hasFlag (uint32_t bits) const { return (flags & bits) != 0; }

    bool isInput() const { return direction == Tr::MIDIAlias::input; }

    bool isValid() const { return direction != Tr::MIDIAlias::invalid; }

    // It stands for the port of this name.
    bool isPort() const { return hasFlag (Tr::MIDIAlias::directPort); }

    bool isRequested() const { return activeRequesters > 0 || passiveRequesters > 0; }

    // Somebody needs it and there is no port, though the user has not said that this is all right.
    bool isMissed() const
    {
        return isRequested() && ! isPresent
               && ! hasFlag (Tr::MIDIAlias::noPersistentDevice | Tr::MIDIAlias::dismissed);
    }
};

struct RouteFacts
{
    Tr::MIDIRoute* route = nullptr; // as above
    uint32_t flags = 0;
    bool isBlocked = false; // The user can't change or delete it.
    PortFacts from, to;

    bool hasFlag (uint32_t bits) const { return (flags & bits) != 0; }
};

// All of them but deleted routes, in the order of their managers. These may look for ports, so nobody calls
// them to paint.
std::vector<PortFacts> collectPorts();
std::vector<RouteFacts> collectRoutes();
