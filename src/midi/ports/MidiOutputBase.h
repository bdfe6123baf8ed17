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

    // One whole message. False when it was not sent: the port is closed, or the line has no room. One thread
    // at a time calls it, under a lock: it waits for nothing and calls nobody.
    virtual bool send (const MIDIMessage& message) = 0;

    // Whether what is sent can arrive. A port may stay open while its line is away, and closes without having
    // ended anything there. Also asked right after it has closed.
    virtual bool hasLine() const { return true; }
};

} // namespace Tr
