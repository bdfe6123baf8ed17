#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

namespace platform
{

// Passes whole MIDI messages from one thread to another without a lock. Neither side allocates memory
// or waits. The one side writes, the other reads; who they are may change as long as there is one each.
class MidiRing
{
public:
    static constexpr size_t capacity = 256 * 1024;

    // Writer: `add` messages, then `publish` them all, or `takeBack` what was not published.
    bool add (const uint8_t* data, size_t length, int64_t time); // false: no room, nothing was added

    void publish() { written.store (added, std::memory_order_release); }

    void takeBack() { added = written.load (std::memory_order_relaxed); }

    // Where the next published message will stand. Positions only rise.
    uint64_t writePosition() const { return written.load (std::memory_order_acquire); }

    // Reader: look at the `next` message, `copy` it when it is wanted, then `drop` it.
    struct Message
    {
        uint32_t length = 0; // 0: there is none
        int64_t time = 0;
        uint64_t position = 0;
    };

    Message next() const;
    void copy (const Message&, uint8_t* to) const;
    void drop (const Message&);

    void clear() { consumed.store (writePosition(), std::memory_order_release); }

    bool isEmpty() const { return consumed.load (std::memory_order_acquire) == writePosition(); }

private:
    void put (const void* from, size_t length);
    void get (uint64_t position, void* to, size_t length) const;

    // Not set to anything, so that memory is taken only as far as the ring was ever used.
    const std::unique_ptr<uint8_t[]> bytes = std::make_unique_for_overwrite<uint8_t[]> (capacity);
    uint64_t added = 0; // the writer's own
    std::atomic<uint64_t> written{ 0 };
    std::atomic<uint64_t> consumed{ 0 };
};

} // namespace platform
