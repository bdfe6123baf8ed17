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
};

} // namespace Tr
