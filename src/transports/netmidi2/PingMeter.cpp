#include "transports/netmidi2/PingMeter.h"

#include <algorithm>

namespace Tr
{
namespace
{

constexpr uint32_t longestRoundTrip = 9'999'999, countsFor = 4'999'000, answerWait = 1'000'000,
                   usualRoundTrip = 300'000;

} // namespace

void PingMeter::sent (uint32_t id, uint32_t now)
{
    pings[next] = { true, id, now, 0 };
    next = (next + 1) % pings.size();
}

bool PingMeter::isAwaited (uint32_t id) const
{
    return std::any_of (pings.begin(), pings.end(),
                        [&] (const Ping& ping) { return ping.isSent && ping.id == id && ping.latency == 0; });
}

bool PingMeter::isUnderWay (uint32_t now) const
{
    const auto& last = pings[(next + pings.size() - 1) % pings.size()];
    return last.isSent && last.latency == 0 && now - last.time < usualRoundTrip;
}

std::optional<int> PingMeter::answered (uint32_t id, uint32_t now)
{
    const auto ping = std::find_if (pings.begin(), pings.end(),
                                    [&] (const Ping& known) { return known.isSent && known.id == id; });
    if (ping == pings.end())
        return std::nullopt;
    if (const auto roundTrip = now - ping->time; ping->latency == 0 && roundTrip <= longestRoundTrip)
        ping->latency = std::max (roundTrip / 2, 1u);
    return static_cast<int> (ping->latency);
}

int PingMeter::getAverageLatency (uint32_t now) const
{
    uint64_t sum = 0, count = 0;
    for (const auto& ping : pings)
        if (ping.latency != 0 && now - ping.time <= countsFor)
        {
            sum += ping.latency;
            ++count;
        }
    return count == 0 ? 0 : static_cast<int> (sum / count);
}

int PingMeter::countUnanswered (uint32_t now) const
{
    return static_cast<int> (std::count_if (pings.begin(), pings.end(),
                                            [&] (const Ping& ping) {
                                                return ping.isSent && ping.latency == 0
                                                       && now - ping.time >= answerWait;
                                            }));
}

} // namespace Tr
