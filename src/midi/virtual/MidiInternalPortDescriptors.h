#pragma once

#include "midi/ports/MIDIMessage.h"
#include "midi/ports/MidiDeviceDescriptor.h"
#include "platform/lock.h"

#include <memory>
#include <vector>

namespace Tr
{

class MidiInternalInput;

// Names an internal output, and what its messages are handed to.
class MidiInternalOutPortDescriptor : public MidiDeviceDescriptor
{
public:
    class Target
    {
    public:
        virtual ~Target() = default;
        virtual void receive (const MidiInternalOutPortDescriptor& port, MIDIMessage& message) = 0;
    };

    using MidiDeviceDescriptor::MidiDeviceDescriptor;

    std::unique_ptr<MidiDeviceDescriptor> clone() const override
    {
        return std::unique_ptr<MidiDeviceDescriptor> (new MidiInternalOutPortDescriptor (*this));
    }

    Target* target = nullptr; // not owned; null when there is none

private:
    MidiInternalOutPortDescriptor (const MidiInternalOutPortDescriptor&) = default;
};

// An internal input that somebody offers. Who registers it reaches the open port through it.
// Nothing calls this yet.
struct MidiInternalInPort
{
    const MidiDeviceDescriptor* descriptor = nullptr;
    MidiInternalInput* input = nullptr; // while the port is open; touched under the lock of the registry
};

struct MidiInternalInPorts
{
    static MidiInternalInPorts& registry();

    Mutex lock;
    std::vector<MidiInternalInPort*> ports GUARDED_BY (lock); // not owned
};

} // namespace Tr
