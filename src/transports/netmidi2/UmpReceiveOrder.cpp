#include "transports/netmidi2/UmpReceiveOrder.h"

namespace Tr
{

void UmpReceiveOrder::begin()
{
    next = 0;
    requests = 0;
}

UmpReceiveOrder::Action UmpReceiveOrder::receive (uint16_t number)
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
        return Action::drop;
    }
    if (requests > 0)
        requests = 0;
    ++next;
    return Action::deliver;
}

UmpReceiveOrder::Action UmpReceiveOrder::tick()
{
    if (requests <= 0)
        return Action::drop;
    if (requests > mostRequests)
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
