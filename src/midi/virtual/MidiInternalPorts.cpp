#include "midi/virtual/MidiInternalPorts.h"

#include <utility>

namespace Tr
{

MidiInternalInPorts& MidiInternalInPorts::registry()
{
    static MidiInternalInPorts ports;
    return ports;
}

MidiInternalInput::~MidiInternalInput()
{
    close();
}

bool MidiInternalInput::openImpl (Tarv::BStringList*)
{
    const auto own = getDescriptor();
    auto& registry = MidiInternalInPorts::registry();
    const std::lock_guard hold (registry.lock);
    for (auto* port : registry.ports)
        if (own->equals (port->descriptor))
        {
            port->input = this;
            handle = 1;
        }
    return isOpen();
}

void MidiInternalInput::closeImpl (int64_t)
{
    auto& registry = MidiInternalInPorts::registry();
    const std::lock_guard hold (registry.lock);
    for (auto* port : registry.ports)
        if (port->input == this)
            port->input = nullptr;
}

MidiInternalOutput::~MidiInternalOutput()
{
    close();
}

bool MidiInternalOutput::openImpl (Tarv::BStringList*)
{
    handle = 1;
    return true;
}

void MidiInternalOutput::closeImpl (int64_t)
{
    const std::lock_guard hold (queueLock);
    queue.clear();
}

bool MidiInternalOutput::send (const MIDIMessage& message)
{
    const auto port = std::dynamic_pointer_cast<const MidiInternalOutPortDescriptor> (getDescriptor());
    if (! isOpen() || message.length <= 0 || port == nullptr || port->target == nullptr)
        return false;

    {
        const std::lock_guard hold (queueLock);
        queue.push_back (message.copy());
        if (std::exchange (isBusy, true))
            return true;
    }
    for (;;)
    {
        MIDIMessage next;
        {
            const std::lock_guard hold (queueLock);
            isBusy = ! queue.empty();
            if (! isBusy)
                return true;
            next = std::move (queue.front());
            queue.pop_front();
        }
        port->target->receive (*port, next);
    }
}

} // namespace Tr
