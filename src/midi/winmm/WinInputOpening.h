#pragma once

#include "foundation/BString.h"
#include "foundation/BThread.h"
#include "midi/winmm/WinInputRing.h"
#include "platform/winmm.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <list>

namespace Tr
{

struct MIDIMessage;

// One opening of a MIDI input device, with all that belongs to it: the driver's handle, the buffers for
// SysEx, the ring of messages and the thread that delivers them. A message may close its own port, which may
// then be opened again at once; this object goes on until that message has been delivered.
class WinInputOpening : public Tarv::BThread
{
public:
    // Called on this object's thread.
    struct Receiver
    {
        std::function<void (MIDIMessage&)> received;
        std::function<void()> lost; // The device went away.
    };

    WinInputOpening (const Tarv::BString& threadName, Receiver);
    ~WinInputOpening() override;

    // The text about a failure; empty when the device is open and delivers.
    Tarv::BString open (uint32_t deviceId, const Tarv::BString& portName);

    // No message arrives after it. Then delete the object with BThread::stopAndDelete.
    void close (bool withReset);

    HMIDIIN getHandle() const { return handle.load(); }

private:
    static constexpr int bufferCount = 16;
    static constexpr int bufferSize = 1024;

    struct Buffer
    {
        std::array<uint8_t, bufferSize> data{};
        MIDIHDR header{ data.data(), bufferSize, 0, 0, 0 };
    };

    void run() override;
    void push (uint32_t message, uintptr_t first, uintptr_t second);
    void handleEntry (const WinInputRing::Entry& entry);
    void giveBack (uintptr_t header);

    const Receiver receiver;
    std::atomic<HMIDIIN> handle{ 0 };
    std::atomic<bool> isClosed{ false };
    std::atomic<bool> overflowReported{ false };
    std::list<Buffer> buffers;
    WinInputRing ring;
};

} // namespace Tr
