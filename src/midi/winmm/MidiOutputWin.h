#pragma once

#include "midi/ports/MidiOutputBase.h"
#include "platform/winmm.h"

#include <atomic>
#include <cstdint>
#include <list>
#include <mutex>
#include <vector>

namespace Tr
{

// An output of one of the computer's MIDI devices.
class MidiOutputWin : public MidiOutputBase
{
public:
    using MidiOutputBase::MidiOutputBase;
    ~MidiOutputWin() override;

    bool send (const MIDIMessage& message) override;
    int pendingCount() const override;

private:
    // A message that the driver has not given back yet.
    struct LongMessage
    {
        std::vector<uint8_t> data;
        MIDIHDR header;
    };

    bool openImpl (Tarv::BStringList* messages) override;
    void closeImpl (int64_t oldHandle) override;
    bool sendLong (HMIDIOUT device, const MIDIMessage& message);
    void release (HMIDIOUT device, const MIDIHDR* header);

    std::atomic<bool> isLost{ false }; // The device went away while it was open.

    mutable std::mutex pendingLock; // never held while the driver is called
    std::list<LongMessage> pending;
};

} // namespace Tr
