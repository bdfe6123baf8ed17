#pragma once

#include "foundation/BString.h"
#include "midi/ports/MidiManager.h"

#include <cstdint>
#include <vector>

// A snapshot of what the pages show of an alias. It also describes ports, because each port has an alias with
// the same name.
struct PortFacts
{
    Tr::MIDIAlias* alias = nullptr; // identifies the alias, and stays valid
    int direction = 0;
    Tarv::BString name, device;
    uint32_t flags = 0;
    int32_t familyCode = 0;
    int activeRequesters = 0, passiveRequesters = 0;
    Tr::MidiManager::AliasPortState state = Tr::MidiManager::noAlias;
    bool isKnown = false; // whether the MIDI manager has an entry for the port
    bool isPresent = false;

    // Whether this is the port of a network device that is connected or expected back. Offer it while the
    // device is off, too. Otherwise the user would choose the device's virtual port, which leads to programs
    // on this computer.
    bool isExpected = false;
    bool isDeviceExpected = false; // the same for `device`

    bool hasFlag (uint32_t bits) const { return (flags & bits) != 0; }

    bool isInput() const { return direction == Tr::MIDIAlias::input; }

    bool isValid() const { return direction != Tr::MIDIAlias::invalid; }

    // Whether a port with the name of this alias is present. The alias then stands for this port.
    bool isPort() const { return hasFlag (Tr::MIDIAlias::directPort); }

    bool isRequested() const { return activeRequesters > 0 || passiveRequesters > 0; }

    // Whether the port is needed but absent, and the user hasn't accepted that.
    bool isMissed() const
    {
        return isRequested() && ! isPresent
               && ! hasFlag (Tr::MIDIAlias::noPersistentDevice | Tr::MIDIAlias::dismissed);
    }
};

struct RouteFacts
{
    Tr::MIDIRoute* route = nullptr; // identifies the route, and stays valid
    uint32_t flags = 0;
    bool isBlocked = false; // whether the user can't change or delete it
    PortFacts from, to;

    bool hasFlag (uint32_t bits) const { return (flags & bits) != 0; }
};

// These return all ports and aliases, and all routes that aren't deleted, in the order of their managers.
// Don't call these functions while painting, because they may search for ports. With `addExpected`, the
// result also contains expected ports that haven't been used yet.
std::vector<PortFacts> collectPorts (bool addExpected = false);
std::vector<RouteFacts> collectRoutes();
