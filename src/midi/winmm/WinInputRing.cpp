#include "midi/winmm/WinInputRing.h"

namespace Tr
{

std::vector<WinInputRing::Entry> WinInputRing::push (const Entry& entry, bool isBeingDrained)
{
    const std::lock_guard hold (lock);
    std::vector<Entry> dropped;
    if (count == capacity)
        for (int i = isBeingDrained ? 1 : 16; i > 0; --i, --count)
        {
            dropped.push_back (entries[first]);
            first = (first + 1) % capacity;
        }
    entries[(first + count) % capacity] = entry;
    ++count;
    return dropped;
}

std::optional<WinInputRing::Entry> WinInputRing::pop()
{
    const std::lock_guard hold (lock);
    if (count == 0)
        return std::nullopt;
    const auto entry = entries[first];
    first = (first + 1) % capacity;
    --count;
    return entry;
}

} // namespace Tr
