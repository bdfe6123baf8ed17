#pragma once

#include "platform/linux/jack_port.h"
#include "platform/linux/midi_calls.h"
#include "platform/winmm.h"

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>

namespace platform
{

// One opening of a MIDI input device: turns what its port receives into the messages of the callback and
// fills the queued buffers with SysEx.
class WinmmInput : public MidiReceiver
{
public:
    using Buffers = std::deque<MIDIHDR*>;

    WinmmInput (uint32_t deviceId, std::shared_ptr<JackPort>, MidiCallback, uintptr_t callbackInstance);

    void setHandle (uintptr_t value) { handle.store (value); }

    void addBuffer (MIDIHDR*);
    Buffers takeBuffers();
    void start();
    void stop();
    void close();

    // On the thread "MIDI"
    void returnBuffers (const Buffers&);
    void reportLoss(); // the device went away
    bool receive (const uint8_t* data, size_t length, int64_t time) override;

    const uint32_t id;
    const std::shared_ptr<JackPort> port;

private:
    bool isActive() const { return isStarted.load() && ! calls.isClosed(); }

    bool fillBuffers (const uint8_t* data, size_t length, uintptr_t milliseconds);
    void call (uint32_t message, uintptr_t first, uintptr_t second) const;

    const MidiCallback callback;
    const uintptr_t instance;
    std::atomic<uintptr_t> handle{ 0 };
    MidiCalls calls;
    std::atomic<bool> isStarted{ false };
    std::atomic<int64_t> startTime{ 0 };

    std::mutex lock;
    Buffers buffers;  // the first may be partly filled
    size_t taken = 0; // of the message that waits for a buffer; only the thread "MIDI" uses it
};

} // namespace platform
