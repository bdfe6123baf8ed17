#pragma once

#include "midi/ports/MIDIMessage.h"
#include "midi/ports/MidiDeviceBase.h"

namespace Tr
{

// A MIDI port to which messages are sent.
class MidiOutputBase : public MidiDeviceBase
{
public:
    using MidiDeviceBase::MidiDeviceBase;

    // Sends one whole message. Returns false if it wasn't sent, because the port is closed or the line has no
    // room. One thread at a time calls this, and holds a lock. So it must not wait, and must not call a
    // listener.
    virtual bool send (const MIDIMessage& message) = 0;

    // Whether messages can arrive at the device. A port may stay open while its line is absent. If it is
    // closed then, its notes couldn't be ended. Also called right after the port has closed.
    virtual bool hasLine() const { return true; }
};

} // namespace Tr
