#pragma once

#include "foundation/BString.h"

namespace Tr
{

// Hears what the MIDI manager does with each port, given by its index in the table of inputs or outputs.
// Called without a lock, on the thread that opens or closes the port.
class MidiManagerDeviceControlListener
{
public:
    virtual ~MidiManagerDeviceControlListener() = default;

    virtual void portOpening (int /*index*/, bool /*isInput*/) {} // Nothing calls this yet.

    virtual void portOpened (int /*index*/, bool /*isInput*/) {}

    virtual void portClosing (int /*index*/, bool /*isInput*/) {} // Nothing calls this yet.

    virtual void portClosed (int /*index*/, bool /*isInput*/) {}

    virtual void portStateChanged (int /*index*/, bool /*isInput*/) {} // Nothing calls this yet.

    // A line for the log, and a text for the user; that one has index -1 when it concerns no port.
    virtual void portLog (int /*index*/, bool /*isInput*/, const Tarv::BString& /*text*/) {}

    virtual void portAlert (int /*index*/, bool /*isInput*/, const Tarv::BString& /*text*/) {}
};

} // namespace Tr
