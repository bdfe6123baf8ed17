#pragma once

#include "foundation/BString.h"

#include <atomic>
#include <initializer_list>

namespace Tr
{

class MIDIAlias;

// What a typed name of a port means. The first of these that exists counts:
// - a port with this whole name, plugged in or not
// - the ports of the device with this name or with this virtual port, present or absent: "Stage" means "To
//   Stage", never "Stage Virtual Out", which leads to programs on this computer
// - the user's virtual port with this name
// - the ports of a computer that is listed by this name, but was never connected
// - the only port of which the text is a part

// Returns the whole name of the port that has the typed name. An empty text if the name is unknown or only a
// part.
Tarv::BString findWholePortName (const Tarv::BString& typed, int direction);

// Returns the port, which may be absent. If the typed text is only a part of its name, the answer to the
// command says which port was taken. If no port or several ports fit, logs an error and returns null.
MIDIAlias* findPortByTypedName (const Tarv::BString& typed, int direction);

// Does the same for commands that need either port or both. If one of them has the whole name, the other one
// isn't found by a part. Logs an error only if there is neither.
struct TypedPorts
{
    MIDIAlias* input = nullptr;
    MIDIAlias* output = nullptr;
};

TypedPorts findPortsByTypedName (const Tarv::BString& typed);

// Call this when a command uses these ports. If some of them are absent, the answer to the command says so,
// because the command takes effect only when they are plugged in. Null stands for no port.
void remarkOnAbsentPorts (std::initializer_list<const MIDIAlias*> ports);

// Returns the name of the friend that has this name, or whose virtual port has it, whether the friend is
// present or not. With `orStranger`, other devices that are present also count. The ports of a device are
// called "From NAME" and "To NAME". An empty text if there is none. Thread-safe. Set this before the first
// command.
extern std::atomic<Tarv::BString (*) (const Tarv::BString& name, bool orStranger)> findDeviceByName;

} // namespace Tr
