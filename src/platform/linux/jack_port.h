#pragma once

#include "platform/linux/midi_cutter.h"
#include "platform/linux/midi_ring.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace platform
{

// Takes what comes in through one port.
class MidiReceiver
{
public:
    virtual ~MidiReceiver() = default;

    // On the thread "MIDI", with one whole message or a piece of a SysEx; the time is in microseconds of
    // the steady clock. False: not now. The message then stays, with all behind it, until `JackMidi::wake`.
    virtual bool receive (const uint8_t* data, size_t length, int64_t time) = 0;
};

// One MIDI port that this program shows at the JACK server. It belongs to whoever made it; `JackMidi` is
// told to publish it.
class JackPort
{
public:
    enum class Direction
    {
        sending,  // other programs read it
        receiving // other programs write to it
    };

    // `device` is the JACK name of the port that this one stays connected to, if any.
    JackPort (Direction, std::string name, std::string device = {});

    // Any thread; the data is copied. False when there is no room for it. Without a server it goes nowhere.
    bool send (const uint8_t* data, size_t length);

    // Null: nobody receives. What came before this call is dropped.
    void setReceiver (std::shared_ptr<MidiReceiver>);

    // Whether the server has the port, with the connection to its device.
    bool isLive() const { return live.load(); }

    const Direction direction;
    const std::string name, device;

    // For JackMidi. `exchange` runs on JACK's thread and answers whether something came in; `deliver` passes
    // on one message and answers whether it did.
    void setLive (bool);
    bool exchange (void* buffer, int64_t now, double microsecondsPerFrame, uint64_t cycle);
    bool deliver (std::vector<uint8_t>& scratch);
    bool hasSentAll (uint64_t cycle) const;

private:
    bool sendTo (void* buffer, uint64_t cycle);
    bool receiveFrom (void* buffer, int64_t now, double microsecondsPerFrame);

    MidiRing ring;
    std::atomic<bool> live{ false };

    std::mutex sendLock; // The order of what is sent. Guards the cutter and the writing side of the ring.
    MidiCutter cutter;
    std::atomic<uint64_t> lastSent{ 0 }; // JACK's cycle in which the last message left

    std::mutex receiverLock;
    std::shared_ptr<MidiReceiver> receiver;
    uint64_t receiverStart = 0; // position in the ring
    std::atomic<bool> hasReceiver{ false };
};

} // namespace platform
