#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>

namespace platform
{

// Passes whole MIDI messages from one thread to another without a lock. The one side writes, the other reads;
// who they are may change as long as there is one each. Neither waits, and the reader never touches the heap.
class MidiRing
{
public:
    static constexpr size_t capacity = 256 * 1024;
    static constexpr size_t longestInside = 32 * 1024; // A longer message travels as a pointer.
    static constexpr size_t mostOutside = 2 * 1024 * 1024;

    // Writer. False: no room, nothing was added.
    bool add (const uint8_t* data, size_t length, int64_t time);
    bool addGap(); // something is missing here
    bool hasRoom (size_t length);

    // Where the next message will stand. Positions only rise.
    uint64_t writePosition() const { return written.load (std::memory_order_acquire); }

    // Reader: look at the `next` message, `copy` what is wanted of it, then `drop` it.
    struct Message
    {
        uint32_t length = 0; // 0: a gap
        int64_t time = 0;
        uint64_t position = 0;
    };

    std::optional<Message> next() const;
    void copy (const Message&, size_t from, size_t length, uint8_t* to) const;
    void drop (const Message&);

    void clear() { consumed.store (writePosition(), std::memory_order_release); }

    bool isEmpty() const { return consumed.load (std::memory_order_acquire) == writePosition(); }

private:
    struct Outside
    {
        std::unique_ptr<uint8_t[]> bytes;
        size_t length;
        uint64_t position;
    };

    bool put (const void* data, size_t stored, uint32_t length, int64_t time);
    void write (uint64_t position, const void* from, size_t length);
    void read (uint64_t position, void* to, size_t length) const;
    void freeOutside();

    // Not set to anything, so that memory is taken only as far as the ring was ever used.
    const std::unique_ptr<uint8_t[]> bytes = std::make_unique_for_overwrite<uint8_t[]> (capacity);
    std::atomic<uint64_t> written{ 0 };
    std::atomic<uint64_t> consumed{ 0 };

    // The writer's own
    std::deque<Outside> outside;
    size_t outsideBytes = 0;
};

} // namespace platform
