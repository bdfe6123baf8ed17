#pragma once

#include "midi/ports/MIDIMessage.h"
#include "midi/ports/MidiDeviceDescriptor.h"
#include "platform/lock.h"

#include <memory>
#include <vector>

namespace Tr
{

class MidiInternalInput;

// Describes an internal output, and the target that gets its messages.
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

// An internal input that another part of the program offers. That part registers it, and reaches the open
// port through it. Not used yet.
struct MidiInternalInPort
{
    const MidiDeviceDescriptor* descriptor = nullptr;
    // Null while the port is closed; accessed only under the lock of the registry.
    MidiInternalInput* input = nullptr;
};

struct MidiInternalInPorts
{
    static MidiInternalInPorts& registry();

    Mutex lock;
    std::vector<MidiInternalInPort*> ports GUARDED_BY (lock); // not owned
};

} // namespace Tr
