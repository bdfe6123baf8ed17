#include "platform/linux/midi/port_end.h"

#include <algorithm>
#include <utility>

namespace platform
{

PortEnd::PortEnd (Direction way, bool hasDevice) : direction (way), isForDevice (hasDevice) {}

void PortEnd::setReceiver (Receiver* next)
{
    receiverStart.store (ring.writePosition());
    receiver.set (next);
    hasReceiver.store (next != nullptr);
}

void PortEnd::setTwin (const std::shared_ptr<PortEnd>& other)
{
    twin = other;
}

// --- Receiving ----------------------------------------------------------------------------------------

bool PortEnd::arrived (const uint8_t* data, size_t length, int64_t time)
{
    if (! hasReceiver.load())
        return false;
    if (tellGap() && ring.add (data, length, time))
        gap = Gap::none;
    else if (gap == Gap::none)
        gap = Gap::untold;
    return true;
}

bool PortEnd::missed()
{
    if (! hasReceiver.load())
        return false;
    if (gap == Gap::none)
        gap = Gap::untold;
    return retellGap();
}

bool PortEnd::retellGap()
{
    return hasReceiver.load() && gap == Gap::untold && tellGap();
}

// Puts the notice of lost messages into the ring. While this returns false, no message may be added, because
// it would overtake the notice.
bool PortEnd::tellGap()
{
    if (gap == Gap::untold && ring.addGap())
        gap = Gap::told;
    return gap != Gap::untold;
}

void PortEnd::endConnection()
{
    isDeviceLost.store (isForDevice);
    endPosition.store (ring.writePosition());
}

void PortEnd::interrupt()
{
    isInterrupted.store (true);
    endPosition.store (ring.writePosition());
}

// --- Forwarding ---------------------------------------------------------------------------------------

bool PortEnd::deliver (std::vector<uint8_t>& scratch, int64_t until, int64_t& nextTime)
{
    const auto message = direction == Direction::receiving ? ring.next() : std::nullopt;
    if (deliverEnd (message))
        return true;
    if (! message)
        return false;
    if (message->time > until)
    {
        nextTime = std::min (nextTime, message->time);
        return false;
    }

    if (message->position >= receiverStart.load())
    {
        scratch.resize (message->length);
        if (message->length > 0)
            ring.copy (*message, 0, message->length, scratch.data());
        if (! isForDevice)
            follow (heldHere, scratch.data(), scratch.size());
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

bool PortEnd::deliverEnd (const std::optional<MidiRing::Message>& next)
{
    auto end = endPosition.load();
    if (end == never || (next && next->position < end))
        return false;

    const bool isForBoth = isInterrupted.exchange (false) || ! isTwinPlayed();
    const auto left = std::exchange (heldHere, {});
    const bool isCalled = receiver.call (
        [&] (Receiver* called)
        {
            if (isLost())
                called->lost();
            else if (isForBoth)
                called->abandoned();
            else
                for (const auto& message : left)
                    called->received (message.data(), message.size(), steadyMicroseconds());
        });
    if (! isCalled && isLost())
        return false; // a later receiver must still be told that the device is lost
    endPosition.compare_exchange_strong (end, never);
    return true;
}

void PortEnd::follow (Endings& held, const uint8_t* message, size_t length)
{
    constexpr uint8_t noteOff = 0x80, noteOn = 0x90, controlChange = 0xB0, sustain = 64, allSoundOff = 120,
                      allNotesOff = 123;
    if (length != 3)
        return;
    const uint8_t kind = message[0] & 0xF0, channel = message[0] & 0x0F;
    const bool isPedal = kind == controlChange && message[1] == sustain;
    if (kind == controlChange && (message[1] == allSoundOff || message[1] >= allNotesOff))
        std::erase_if (held, [&] (const auto& end) { return end[0] == (noteOff | channel); });
    if (! (kind == noteOff || kind == noteOn || isPedal))
        return;
    const uint8_t status = (isPedal ? controlChange : noteOff) | channel;
    if (kind != noteOff && message[2] >= (isPedal ? 64 : 1))
        held.insert ({ status, message[1], 0 });
    else
        held.erase ({ status, message[1], 0 });
}

// Also returns true while the end of the twin's connection still has to be reported, because one report is
// enough for both.
bool PortEnd::isTwinPlayed() const
{
    const auto other = twin.lock();
    return other != nullptr && (other->isPlayed() || other->endPosition.load() != never);
}

} // namespace platform
