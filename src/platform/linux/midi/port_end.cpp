#include "platform/linux/midi/port_end.h"

#include <algorithm>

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

    const bool isForBoth = isInterrupted.exchange (false);
    const bool isCalled = (isForBoth || ! isTwinPlayed())
                          && receiver.call (
                              [this] (Receiver* called)
                              {
                                  if (isLost())
                                      called->lost();
                                  else
                                      called->abandoned();
                              });
    if (! isCalled && isLost())
        return false; // a later receiver must still be told that the device is lost
    endPosition.compare_exchange_strong (end, never);
    return true;
}

// Also returns true while the end of the twin's connection still has to be reported, because one report is
// enough for both.
bool PortEnd::isTwinPlayed() const
{
    const auto other = twin.lock();
    return other != nullptr && (other->isPlayed() || other->endPosition.load() != never);
}

} // namespace platform
