#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

namespace Tr
{

// Measures how long datagrams take to a peer, by the last pings. Times are microseconds, which start again at
// 0. Plain code; one thread at a time uses it.
class PingMeter
{
public:
    void clear() { pings = {}; }

    void sent (uint32_t id, uint32_t now);

    bool isAwaited (uint32_t id) const; // Sent, and not answered yet.

    bool isUnderWay (uint32_t now) const; // The last one is that, and not lost yet.

    // Half the way there and back, in microseconds; 0 when it took too long. Null when none of the last pings
    // had this id.
    std::optional<int> answered (uint32_t id, uint32_t now);

    // Of the last 5 seconds; 0 when nothing was answered.
    int getAverageLatency (uint32_t now) const;

    // Older than a second.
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
