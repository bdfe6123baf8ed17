/*
 * Turns received MIDI into winmm callbacks. A short message goes from receive straight to the
 * callback, while SysEx goes through fillBuffers into the buffers that the program queued. The
 * lock guards this queue, which the program and the thread "MIDI" share. Callbacks are made inside
 * calls.run, which is how stop and close get hold of them.
 */
#include "platform/linux/winmm_input.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <utility>

namespace platform
{

WinmmInput::WinmmInput (uint32_t deviceId, std::shared_ptr<JackPort> ownPort, MidiCallback function,
                        uintptr_t callbackInstance) :
    id (deviceId),
    port (std::move (ownPort)),
    callback (function),
    instance (callbackInstance)
{
}

void WinmmInput::addBuffer (MIDIHDR* header)
{
    const std::lock_guard hold (lock);
    header->recorded = 0;
    buffers.push_back (header);
}

WinmmInput::Buffers WinmmInput::takeBuffers()
{
    const std::lock_guard hold (lock);
    return std::exchange (buffers, {});
}

void WinmmInput::start()
{
    {
        const std::lock_guard hold (lock);
        // Discards what an unfinished message left in the first buffer; the others are still
        // empty.
        if (! buffers.empty())
            buffers.front()->recorded = 0;
    }
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    startTime.store (std::chrono::duration_cast<std::chrono::microseconds> (now).count());
    isStarted.store (true);
}

void WinmmInput::stop()
{
    // Cleared before the wait, so that messages that come later are dropped.
    isStarted.store (false);
    calls.wait();
}

void WinmmInput::close()
{
    calls.close();
    // Drops the pointers only; the headers belong to the program.
    takeBuffers();
}

void WinmmInput::returnBuffers (const Buffers& returned)
{
    calls.run (
        [&]
        {
            for (auto* header : returned)
            {
                // Asked before each buffer, as the input may be closed between two callbacks.
                if (calls.isClosed())
                    return;
                header->recorded = 0;
                call (MIM_LONGDATA, reinterpret_cast<uintptr_t> (header), 0);
            }
        });
}

void WinmmInput::reportLoss()
{
    calls.run ([this] { call (MIM_CLOSE, 0, 0); });
}

bool WinmmInput::receive (const uint8_t* data, size_t length, int64_t time)
{
    bool isDone = true;
    calls.run (
        [&]
        {
            // Microseconds, so time has to come from the same clock as startTime. A message from
            // before the start is negative and dropped.
            const auto since = time - startTime.load();
            if (! isActive() || since < 0)
            {
                taken = 0;
                return;
            }

            const auto milliseconds = static_cast<uintptr_t> (since / 1000);
            const bool isShort = length <= 3 && data[0] >= 0x80 && data[0] != 0xF0 && data[0] != 0xF7;
            if (! isShort)
            {
                isDone = fillBuffers (data, length, milliseconds);
                return;
            }
            // The first byte becomes the lowest: 90 3C 7F gives 0x7F3C90.
            uintptr_t packed = 0;
            for (size_t i = 0; i < length; ++i)
                packed |= static_cast<uintptr_t> (data[i]) << (8 * i);
            call (MIM_DATA, packed, milliseconds);
        });
    return isDone;
}

// With 10 bytes and buffers of 6, the first returns with 6 and the second with 4 if F7 ends the
// message. Without a buffer it returns false and taken keeps the place, so the same message has to
// be passed again.
bool WinmmInput::fillBuffers (const uint8_t* data, size_t length, uintptr_t milliseconds)
{
    while (taken < length && isActive())
    {
        MIDIHDR* finished = nullptr;
        {
            const std::lock_guard hold (lock);
            if (buffers.empty())
                return false;

            auto* header = buffers.front();
            const auto count =
                std::min (length - taken, static_cast<size_t> (header->length - header->recorded));
            std::memcpy (header->data + header->recorded, data + taken, count);
            header->recorded += static_cast<uint32_t> (count);
            taken += count;
            const bool isEnd = taken == length && data[length - 1] == 0xF7;
            if (isEnd || header->recorded == header->length)
            {
                finished = header;
                buffers.pop_front();
            }
        }
        // Outside the lock, because the callback may queue a buffer, which takes the lock.
        if (finished != nullptr)
            call (MIM_LONGDATA, reinterpret_cast<uintptr_t> (finished), milliseconds);
    }
    taken = 0;
    return true;
}

void WinmmInput::call (uint32_t message, uintptr_t first, uintptr_t second) const
{
    callback (handle.load(), message, instance, first, second);
}

} // namespace platform
