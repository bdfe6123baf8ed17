#include "platform/linux/jack_port.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <jack/midiport.h>
#include <utility>

namespace platform
{

// The server has room for a little more in one period and port.
static constexpr size_t longestEvent = 32000;

int64_t microsecondsNow()
{
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::microseconds> (now).count();
}

JackPort::JackPort (Direction way, std::string jackName, std::string deviceName) :
    direction (way),
    name (std::move (jackName)),
    device (std::move (deviceName))
{
}

// --- Sending ------------------------------------------------------------------------------------------

bool JackPort::send (const uint8_t* data, size_t length, int64_t time)
{
    if (direction != Direction::sending || isLost())
        return false;
    if (time == 0)
        time = microsecondsNow();

    const std::lock_guard hold (sendLock);
    return ! live.load() || ring.add (data, length, time);
}

void JackPort::sendTo (void* buffer, const JackPeriod& period)
{
    jack_midi_clear_buffer (buffer);
    uint32_t place = 0; // They never go backwards.
    while (const auto message = ring.next())
    {
        // What came in since the period began waits for the next one. A time that lies far ahead is wrong.
        const auto time = static_cast<double> (message->time);
        const auto length = period.frames * period.frameLength;
        if (time >= period.start - 1 && time < period.start + 3 * length)
            break;
        const auto before = std::lround ((time - period.startBefore) / period.frameLengthBefore);
        if (before > 0 && time < period.start)
            place = std::max (place, std::min (static_cast<uint32_t> (before), period.frames - 1));

        // An attempt without room would make the readers believe that something was lost.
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

bool JackPort::hasSentAll (uint64_t period) const
{
    // The other side reads it in the same period or in the next one.
    const auto last = lastSent.load();
    return ring.isEmpty() && (last == 0 || period > last + 1);
}

// --- Receiving ----------------------------------------------------------------------------------------

void JackPort::setReceiver (Receiver* next)
{
    receiverStart.store (ring.writePosition());
    receiver.set (next);
    hasReceiver.store (next != nullptr);
}

bool JackPort::receiveFrom (void* buffer, const JackPeriod& period)
{
    if (! hasReceiver.load())
        return false;

    const auto count = jack_midi_get_event_count (buffer);
    bool hasArrived = gap == Gap::untold && tellGap();
    for (uint32_t i = 0; i < count; ++i)
    {
        jack_midi_event_t event;
        if (jack_midi_event_get (&event, buffer, i) != 0 || event.size == 0)
            continue;
        const auto time = std::llround (period.start + event.time * period.frameLength);
        if (tellGap() && ring.add (event.buffer, event.size, time))
            gap = Gap::none;
        else if (gap == Gap::none)
            gap = Gap::untold;
        hasArrived = true;
    }
    return hasArrived;
}

// Nothing may overtake the notice.
bool JackPort::tellGap()
{
    if (gap == Gap::untold && ring.addGap())
        gap = Gap::told;
    return gap != Gap::untold;
}

bool JackPort::deliver (std::vector<uint8_t>& scratch)
{
    const auto message = direction == Direction::receiving ? ring.next() : std::nullopt;
    if (deliverEnd (message))
        return true;
    if (! message)
        return false;

    if (message->position >= receiverStart.load())
    {
        scratch.resize (message->length);
        ring.copy (*message, 0, message->length, scratch.data());
        receiver.call (
            [&] (Receiver* called)
            {
                if (message->length == 0)
                    called->dataLost();
                else
                    called->received (scratch.data(), scratch.size(), message->time);
            });
    }
    ring.drop (*message);
    return true;
}

// --- Connections --------------------------------------------------------------------------------------

void JackPort::setLive (bool isNow)
{
    if (direction == Direction::receiving)
        return live.store (isNow);

    // Nobody reads the ring now. What an earlier server did not take is too old for this one.
    const std::lock_guard hold (sendLock);
    ring.clear();
    sentOfMessage = 0;
    live.store (isNow);
}

void JackPort::endConnection()
{
    connections = 0;
    isDeviceLost.store (! device.empty());
    endPosition.store (ring.writePosition());
}

bool JackPort::deliverEnd (const std::optional<MidiRing::Message>& next)
{
    auto end = endPosition.load();
    if (end == never || (next && next->position < end))
        return false;

    const bool isCalled = receiver.call (
        [this] (Receiver* called)
        {
            if (isLost())
                called->lost();
            else
                called->abandoned();
        });
    if (! isCalled && isLost())
        return false; // Who comes later must still hear of it.
    endPosition.compare_exchange_strong (end, never);
    return true;
}

bool JackPort::exchange (void* buffer, const JackPeriod& period)
{
    if (direction == Direction::receiving)
        return receiveFrom (buffer, period);
    sendTo (buffer, period);
    return false;
}

} // namespace platform
