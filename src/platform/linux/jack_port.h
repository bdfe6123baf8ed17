#pragma once

#include "platform/linux/callee.h"
#include "platform/linux/midi_ring.h"
#include "platform/midi_ports.h"

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

namespace platform
{

// Of the steady clock.
int64_t microsecondsNow();

// One period of the JACK server, in microseconds of the steady clock.
struct JackPeriod
{
    uint64_t number = 0; // above 0
    uint32_t frames = 0;
    double start = 0, frameLength = 1;
    double startBefore = 0, frameLengthBefore = 1; // of the period before it
};

// One MIDI port that this program shows at the JACK server. `JackMidi` publishes it.
class JackPort
{
public:
    using Direction = MidiPort::Direction;
    using Receiver = MidiPort::Receiver;

    // `device` is the JACK name of the port that this one is connected to, if any.
    JackPort (Direction, std::string name, std::string device = {});

    // As those of MidiPort. Without a server a virtual port sends nowhere.
    bool send (const uint8_t* data, size_t length, int64_t time);
    void setReceiver (Receiver*);

    // Whether the server has the port, with the connection to its device.
    bool isLive() const { return live.load(); }

    // Whether the device went away. Then the server shall not have this port any more.
    bool isLost() const { return isDeviceLost.load(); }

    const Direction direction;
    const std::string name, device;

    // For JackMidi
    void setLive (bool);
    void endConnection(); // to the device, or to the last program
    bool hasSentAll (uint64_t period) const;
    int connections = 0; // to programs; guarded by JackMidi's lock of the client

    // On JACK's thread. True when something came in.
    bool exchange (void* buffer, const JackPeriod&);

    // On the thread "MIDI": makes one call of the receiver. False when there was nothing to do.
    bool deliver (std::vector<uint8_t>& scratch);

private:
    void sendTo (void* buffer, const JackPeriod&);
    bool receiveFrom (void* buffer, const JackPeriod&);
    bool tellGap(); // False while there is no room for the notice.
    bool deliverEnd (const std::optional<MidiRing::Message>& next);

    MidiRing ring;
    std::atomic<bool> live{ false }, isDeviceLost{ false };

    std::mutex sendLock;                 // one writer of the ring at a time
    std::atomic<uint64_t> lastSent{ 0 }; // the period in which the last message left
    size_t sentOfMessage = 0;            // of a long SysEx; JACK's thread alone uses it

    Callee<Receiver*> receiver;
    std::atomic<bool> hasReceiver{ false };
    std::atomic<uint64_t> receiverStart{ 0 }; // position in the ring

    enum class Gap
    {
        none,
        untold,
        told           // and nothing came after it
    } gap = Gap::none; // JACK's thread alone uses it

    static constexpr uint64_t never = UINT64_MAX;
    std::atomic<uint64_t> endPosition{ never }; // in the ring: where the connection ended
};

} // namespace platform
