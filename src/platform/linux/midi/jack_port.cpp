#include "platform/linux/midi/jack_port.h"

#include "platform/lock.h"

#include <algorithm>
#include <cmath>
#include <jack/midiport.h>
#include <utility>

namespace platform
{

// In bytes. The server has room for a little more in each period and port.
static constexpr size_t longestEvent = 32000;

JackPort::JackPort (Direction way, std::string jackName, std::string deviceName, bool standsForInstrument) :
    PortEnd (way, ! deviceName.empty()),
    name (std::move (jackName)),
    device (std::move (deviceName)),
    isInstrument (standsForInstrument)
{
}

// --- Sending ------------------------------------------------------------------------------------------

bool JackPort::isServerStill() const
{
    return steadyMicroseconds() - lastPeriod.load() > 1000000;
}

bool JackPort::hasRoom (size_t length)
{
    const Lock hold (sendLock);
    return ! isLost() && (live.load() ? ring.hasRoom (length) || isServerStill() : ! isForDevice);
}

bool JackPort::send (const uint8_t* data, size_t length, int64_t time)
{
    if (direction != Direction::sending || isLost())
        return false;
    if (time == 0)
        time = steadyMicroseconds();

    const Lock hold (sendLock);
    if (! live.load())
        return ! isForDevice;
    if (ring.add (data, length, time))
        return true;
    if (! isServerStill())
        return false;
    hasDropped.store (true);
    return true;
}

void JackPort::sendTo (void* buffer, const JackPeriod& period)
{
    jack_midi_clear_buffer (buffer);
    if (hasDropped.exchange (false))
        endAllNotes (buffer);
    uint32_t place = 0; // in frames; must not decrease from event to event
    while (const auto message = ring.next())
    {
        // A message that is due after the beginning of this period waits for the next one. If its time is
        // more than three periods ahead, the time is wrong, and the message is sent now. The end of the
        // previous period is checked too, because periods may overlap when the server catches up.
        const auto time = static_cast<double> (message->time);
        const auto length = period.frames * period.frameLength;
        const auto before = std::lround ((time - period.startBefore) / period.frameLengthBefore);
        if (time >= period.start - 1 && before >= period.frames && time < period.start + 3 * length)
            break;
        if (before > 0 && time < period.start + length)
            place = std::max (place, std::min (static_cast<uint32_t> (before), period.frames - 1));

        // Without room, `jack_midi_event_reserve` isn't called, because it would make the receivers believe
        // that something was lost.
        const auto size = std::min (message->length - sentOfMessage, longestEvent);
        const bool hasRoom = size <= jack_midi_max_event_size (buffer);
        if (! hasRoom && jack_midi_get_event_count (buffer) != 0)
            break; // The next period has room for it.
        if (auto* event = hasRoom ? jack_midi_event_reserve (buffer, place, size) : nullptr)
            ring.copy (*message, sentOfMessage, size, event);
        sentOfMessage += size;
        lastSent.store (period.number);
        if (sentOfMessage < message->length)
            continue;
        sentOfMessage = 0;
        ring.drop (*message);
    }
}

// Also drops the waiting messages, because they are as old as the ones that were dropped before.
void JackPort::endAllNotes (void* buffer)
{
    ring.clear();
    sentOfMessage = 0;
    for (uint8_t channel = 0; channel < 16; ++channel)
        for (const uint8_t controller : { 64, 120, 123 }) // sustain, all sound off, all notes off
        {
            const uint8_t message[] = { static_cast<uint8_t> (0xB0 | channel), controller, 0 };
            jack_midi_event_write (buffer, 0, message, sizeof message);
        }
}

bool JackPort::hasSentAll (uint64_t period) const
{
    if (direction == Direction::receiving || isLost())
        return true;
    // The receiver reads it in the same period or in the next one.
    const auto last = lastSent.load();
    return ring.isEmpty() && (last == 0 || period > last + 1);
}

// --- Receiving ----------------------------------------------------------------------------------------

bool JackPort::receiveFrom (void* buffer, const JackPeriod& period)
{
    // When a music program exports a project, it may play an hour in a minute. Virtual ports ignore what it
    // plays then.
    if (period.isFreewheeling && ! isForDevice)
    {
        const bool hasStarted = ! std::exchange (wasFreewheeling, true);
        if (hasStarted)
            interrupt();
        return hasStarted;
    }
    wasFreewheeling = false;

    const auto count = jack_midi_get_event_count (buffer);
    bool hasArrived = retellGap();
    for (uint32_t i = 0; i < count; ++i)
    {
        jack_midi_event_t event;
        if (jack_midi_event_get (&event, buffer, i) != 0 || event.size == 0)
            continue;
        const auto time = std::llround (period.start + event.time * period.frameLength);
        hasArrived |= arrived (event.buffer, event.size, time);
    }
    return hasArrived;
}

// --- Connections --------------------------------------------------------------------------------------

void JackPort::setLive (bool isNow)
{
    lastPeriod.store (steadyMicroseconds());
    if (isNow || direction == Direction::receiving)
        return live.store (isNow);

    // JACK's realtime thread doesn't read the ring now. What the old server didn't take is too old for the
    // next one.
    const Lock hold (sendLock);
    live.store (false);
    ring.clear();
    sentOfMessage = 0;
    hasDropped.store (false);
}

void JackPort::leaveAll()
{
    connections = 0;
    endConnection();
}

bool JackPort::exchange (void* buffer, const JackPeriod& period)
{
    lastPeriod.store (period.callTime);
    if (direction == Direction::receiving)
        return receiveFrom (buffer, period);
    sendTo (buffer, period);
    return false;
}

} // namespace platform
