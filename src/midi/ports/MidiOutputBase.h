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
    // room. Called by one thread at a time, while that thread holds a lock. So this function must not wait,
    // and must not call a listener.
    virtual bool send (const MIDIMessage& message) = 0;

    // Whether messages can arrive at the device. A port may stay open while its line is absent. If it is
    // closed during that time, its notes are ended when it is opened again. This function is also called
    // right after the port has closed.
    virtual bool hasLine() const { return true; }
};

} // namespace Tr
