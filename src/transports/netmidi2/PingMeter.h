#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace Tr
{

// Measures how long datagrams take to a peer, by the last 4 pings. Times are in microseconds, and may wrap
// around to 0. Not thread-safe.
class PingMeter
{
public:
    void clear() { pings = {}; }

    void sent (uint32_t id, uint32_t now);

    bool isAwaited (uint32_t id) const; // sent, and not answered yet

    bool isUnderWay (uint32_t now) const; // the last ping has no answer yet, but probably isn't lost

    // Returns half of the round trip, in microseconds; 0 if it took too long. Empty if none of the last pings
    // had this id.
    std::optional<int> answered (uint32_t id, uint32_t now);

    // Of the last 5 seconds; 0 if there was no answer.
    int getAverageLatency (uint32_t now) const;

    // The number of pings that have had no answer for a second.
    int countUnanswered (uint32_t now) const;

private:
    struct Ping
    {
        bool isSent = false;
        uint32_t id = 0, time = 0;
        uint32_t latency = 0; // 0: no answer yet
    };

    std::array<Ping, 4> pings;
    size_t next = 0;
};

} // namespace Tr
