#include "platform/linux/jack_port.h"

#include <jack/midiport.h>
#include <utility>

namespace platform
{

JackPort::JackPort (Direction way, std::string jackName, std::string deviceName) :
    direction (way),
    name (std::move (jackName)),
    device (std::move (deviceName))
{
}

bool JackPort::send (const uint8_t* data, size_t length)
{
    const std::lock_guard hold (sendLock);
    if (! live.load())
        return true;

    const bool taken =
        cutter.cut (data, length, [this] (auto* message, auto size) { return ring.add (message, size, 0); });
    if (taken)
        ring.publish();
    else
        ring.takeBack();
    return taken;
}

void JackPort::setReceiver (std::shared_ptr<MidiReceiver> next)
{
    // `next` takes the old one along and outlives the lock.
    const std::lock_guard hold (receiverLock);
    receiver.swap (next);
    receiverStart = ring.writePosition();
    hasReceiver.store (receiver != nullptr);
}

void JackPort::setLive (bool isNow)
{
    if (direction == Direction::receiving)
        return live.store (isNow);

    // Nobody reads the ring now. What an earlier server did not take is too old for this one.
    const std::lock_guard hold (sendLock);
    ring.clear();
    cutter.reset();
    live.store (isNow);
}

bool JackPort::exchange (void* buffer, int64_t now, double microsecondsPerFrame, uint64_t cycle)
{
    return direction == Direction::sending ? sendTo (buffer, cycle)
                                           : receiveFrom (buffer, now, microsecondsPerFrame);
}

bool JackPort::sendTo (void* buffer, uint64_t cycle)
{
    jack_midi_clear_buffer (buffer);
    for (auto message = ring.next(); message.length != 0; message = ring.next())
    {
        if (auto* place = jack_midi_event_reserve (buffer, 0, message.length))
            ring.copy (message, place);
        else if (jack_midi_get_event_count (buffer) != 0)
            break; // The next period has room for it.
        ring.drop (message);
        lastSent.store (cycle);
    }
    return false;
}

bool JackPort::receiveFrom (void* buffer, int64_t now, double microsecondsPerFrame)
{
    const auto count = jack_midi_get_event_count (buffer);
    if (count == 0 || ! hasReceiver.load())
        return false;

    for (uint32_t i = 0; i < count; ++i)
    {
        jack_midi_event_t event;
        if (jack_midi_event_get (&event, buffer, i) == 0)
            ring.add (event.buffer, event.size,
                      now + static_cast<int64_t> (event.time * microsecondsPerFrame));
    }
    ring.publish();
    return true;
}

bool JackPort::deliver (std::vector<uint8_t>& scratch)
{
    const auto message = ring.next();
    if (message.length == 0)
        return false;

    std::shared_ptr<MidiReceiver> wanting;
    {
        const std::lock_guard hold (receiverLock);
        if (message.position >= receiverStart)
            wanting = receiver;
    }
    if (wanting != nullptr)
    {
        scratch.resize (message.length);
        ring.copy (message, scratch.data());
        if (! wanting->receive (scratch.data(), message.length, message.time))
            return false;
    }
    ring.drop (message);
    return true;
}

bool JackPort::hasSentAll (uint64_t cycle) const
{
    // The other side reads it in the same period or in the next one.
    const auto last = lastSent.load();
    return ring.isEmpty() && (last == 0 || cycle > last + 1);
}

} // namespace platform
