#include "transports/netmidi2/UmpReceiveOrder.h"

namespace Tr
{

void UmpReceiveOrder::begin()
{
    next = 0;
    requests = 0;
    waiting.clear();
}

UmpReceiveOrder::Action UmpReceiveOrder::receive (uint16_t number, std::span<const uint8_t> payload)
{
    const auto distance = static_cast<uint16_t> (number - next);
    if (distance > 0x8000) // an old one
        return Action::drop;
    if (distance > 0)
    {
        if (requests == neverAsks)
            return Action::reset;
        if (requests == 0)
            requests = 1;
        if (distance < maxQueued)
            waiting.try_emplace (number, payload.begin(), payload.end());
        return Action::drop;
    }
    if (requests > 0)
        requests = 0;
    ++next;
    return Action::deliver;
}

bool UmpReceiveOrder::isNear (uint16_t number) const
{
    constexpr int reach = 64;
    const auto distance = static_cast<int16_t> (number - next);
    return next > 2 * reach && distance >= -reach && distance <= reach;
}

std::optional<std::vector<uint8_t>> UmpReceiveOrder::takeNext()
{
    if (waiting.empty())
        return std::nullopt;
    if (auto found = waiting.extract (next))
    {
        ++next;
        return std::move (found.mapped());
    }
    if (requests == 0)
        requests = 1; // the next packet is missing too, so there is a new gap
    return std::nullopt;
}

UmpReceiveOrder::Action UmpReceiveOrder::tick()
{
    if (requests <= 0)
        return Action::drop;
    if (requests > maxRequestCount)
    {
        requests = 0;
        return Action::reset;
    }
    ++requests;
    return Action::ask;
}

bool UmpReceiveOrder::refuse (bool forGood)
{
    const auto hasGap = requests > 0;
    requests = forGood ? neverAsks : 0;
    return hasGap;
}

} // namespace Tr
