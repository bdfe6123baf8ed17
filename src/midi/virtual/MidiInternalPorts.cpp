#include "midi/virtual/MidiInternalPorts.h"

#include "platform/lock.h"

#include <deque>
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
    const Lock hold (registry.lock);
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
    const Lock hold (registry.lock);
    for (auto* port : registry.ports)
        if (port->input == this)
            port->input = nullptr;
}

// One opening of an output. The target may close the port while it gets a message. This object then exists
// until that call has returned.
class MidiInternalOutput::Delivery : public Tarv::BThread
{
public:
    explicit Delivery (std::shared_ptr<const MidiDeviceDescriptor> portDescriptor) :
        BThread (portDescriptor->displayName()),
        descriptor (std::move (portDescriptor)),
        port (dynamic_cast<const MidiInternalOutPortDescriptor*> (descriptor.get()))
    {
    }

    bool hasTarget() const { return port != nullptr && port->target != nullptr; }

    void add (const MIDIMessage& message)
    {
        {
            const Lock hold (lock);
            queue.push_back (message.copy());
        }
        wake();
    }

private:
    void run() override
    {
        while (! isStopRequested())
        {
            MIDIMessage next;
            {
                const Lock hold (lock);
                if (! queue.empty())
                {
                    next = std::move (queue.front());
                    queue.pop_front();
                }
            }
            if (next.length > 0)
                port->target->receive (*port, next);
            else
                waitForWake();
        }
    }

    const std::shared_ptr<const MidiDeviceDescriptor> descriptor;
    const MidiInternalOutPortDescriptor* const port;
    Mutex lock;
    std::deque<MIDIMessage> queue GUARDED_BY (lock);
};

MidiInternalOutput::MidiInternalOutput (std::unique_ptr<MidiDeviceDescriptor> portDescriptor) :
    MidiOutputBase (std::move (portDescriptor))
{
}

MidiInternalOutput::~MidiInternalOutput()
{
    close();
}

bool MidiInternalOutput::openImpl (Tarv::BStringList*)
{
    const Lock hold (deliveryLock);
    delivery.reset (new Delivery (getDescriptor()));
    handle = ! delivery->hasTarget() || delivery->start();
    return isOpen();
}

void MidiInternalOutput::closeImpl (int64_t)
{
    // Destroyed without the lock, because that waits for the thread.
    std::unique_ptr<Delivery, Tarv::BThread::Deleter> last;
    const Lock hold (deliveryLock);
    last.swap (delivery);
}

bool MidiInternalOutput::send (const MIDIMessage& message)
{
    const Lock hold (deliveryLock);
    if (! isOpen() || delivery == nullptr || ! delivery->hasTarget())
        return false;
    delivery->add (message);
    return true;
}

} // namespace Tr
