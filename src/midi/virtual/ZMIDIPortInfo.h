#pragma once

#include "foundation/BString.h"
#include "platform/zmidilib2.h"

namespace Tr
{

// A port of the virtual bus as it was read, and the index that it had then.
struct ZMIDIPortInfo
{
    ZMIDI_PORT port{};
    int index = -1;

    Tarv::BString inName() const { return { port.inName, sizeof (port.inName) }; }

    Tarv::BString outName() const { return { port.outName, sizeof (port.outName) }; }

    Tarv::BString name() const { return inName().isEmpty() ? outName() : inName(); }

    Tarv::BString identifier() const { return { port.identifier, sizeof (port.identifier) }; }

    // What the descriptors of the port have as their portId.
    Tarv::BString portId() const { return Tarv::BString::format ("%08X", port.number); }
};

// A name as the bus takes it: cut to 80 bytes, at a character.
Tarv::BString cutPortName (const Tarv::BString& name);

// "Piano" for "From Piano" and the prefix "From ". Letter case counts.
Tarv::BString withoutPrefix (const Tarv::BString& name, const char* prefix);

// What the bus says about one of its codes; empty when it says nothing.
Tarv::BString busErrorText (int code);

} // namespace Tr
