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

    // False when it was not sent: the port is closed, the message empty, or the driver failed. Several
    // threads may send at once, so a port that needs an order has a lock for it.
    virtual bool send (const MIDIMessage& message) = 0;

    // Messages that were handed to the driver and are not yet out.
    virtual int pendingCount() const { return 0; }
};

} // namespace Tr
