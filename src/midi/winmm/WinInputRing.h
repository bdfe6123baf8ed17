#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <optional>
#include <vector>

namespace Tr
{

// Messages on their way from the driver's callback to the thread that delivers them. When it is full, the
// oldest make room.
class WinInputRing
{
public:
    static constexpr size_t capacity = 2048;

    struct Entry
    {
        uint32_t message;
        uintptr_t first, second;
    };

    // Returns the entries that had to go: one while somebody takes them out, else 16 at once.
    std::vector<Entry> push (const Entry& entry, bool isBeingDrained);
    std::optional<Entry> pop();

private:
    std::mutex lock; // for moments only, never while a message is delivered
    std::array<Entry, capacity> entries{};
    size_t first = 0, count = 0;
};

} // namespace Tr
