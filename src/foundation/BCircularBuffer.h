#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

namespace Tarv
{

// A ring of bytes: the first ones written are the first ones read. It takes no lock.
class BCircularBuffer
{
public:
    explicit BCircularBuffer (int capacity) : ring (static_cast<size_t> (std::max (capacity, 1))) {}

    int getUsed() const { return used; }

    int getFree() const { return static_cast<int> (ring.size()) - used; }

    // As many bytes as there is room for; returns how many.
    int write (const void* data, int n)
    {
        n = std::clamp (n, 0, getFree());
        const auto* bytes = static_cast<const uint8_t*> (data);
        for (int i = 0; i < n; ++i)
            ring[place (used + i)] = bytes[i];
        used += n;
        return n;
    }

    // As many bytes as there are; returns how many.
    int read (void* data, int n)
    {
        n = std::clamp (n, 0, used);
        auto* bytes = static_cast<uint8_t*> (data);
        for (int i = 0; i < n; ++i)
            bytes[i] = ring[place (i)];
        first = place (n);
        used -= n;
        return n;
    }

private:
    size_t place (int offset) const { return (first + static_cast<size_t> (offset)) % ring.size(); }

    std::vector<uint8_t> ring;
    size_t first = 0;
    int used = 0;
};

} // namespace Tarv
