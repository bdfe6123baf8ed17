#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>

namespace platform
{

// Passes whole MIDI messages from one thread to another without a lock. Only one thread may write and one may
// read at a time, but these may be other threads later. Neither waits, and the reader never allocates or
// frees memory.
class MidiRing
{
public:
    static constexpr size_t capacity = 256 * 1024;
    static constexpr size_t longestInside = 32 * 1024; // Longer messages are stored outside of the ring.
    static constexpr size_t maxOutside = 2 * 1024 * 1024;

    // For the writer. Returns false if there is no room. Then nothing was added.
    bool add (const uint8_t* data, size_t length, int64_t time);
    bool addGap(); // marks that something is missing here
    bool hasRoom (size_t length);

    // Returns the position that the next message will have. Positions only rise.
    uint64_t writePosition() const { return written.load (std::memory_order_acquire); }

    // For the reader: look at the `next` message, `copy` what you need of it, then `drop` it.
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

    // Not initialised, so that the system provides memory only for the part of the ring that has been used.
    const std::unique_ptr<uint8_t[]> bytes = std::make_unique_for_overwrite<uint8_t[]> (capacity);
    std::atomic<uint64_t> written{ 0 };
    std::atomic<uint64_t> consumed{ 0 };

    // Accessed only by the writer.
    std::deque<Outside> outside;
    size_t outsideBytes = 0;
};

} // namespace platform
