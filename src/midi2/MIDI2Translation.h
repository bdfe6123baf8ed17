#pragma once

#include "midi/ports/MIDIMessage.h"
#include "midi2/MIDI2Translator.h"
#include "platform/lock.h"

#include <cstdint>
#include <vector>

namespace Tr
{

class MIDIAlias;

// Translates for a MIDI 2.0 device: MIDI 1.0 messages are sent as tunnel messages, and tunnel messages as
// MIDI 1.0. Thread-safe. Nothing is sent under a lock. Threads share the ownership of this object, because a
// message that it sends can end the device.
class MIDI2Translation : private MIDI2Translator::Listener
{
public:
    MIDI2Translation() { translator.listener = this; }

    // Both take one whole message. They return false if there was nothing to translate. Then pass the message
    // on unchanged. `player` is the port that the notes belong to.
    bool sendAsTunnel (const MIDIMessage& message, MIDIAlias& target);
    bool sendFromTunnel (const MIDIMessage& message, MIDIAlias& target, const void* player);

private:
    struct Messages // one behind the other, in `bytes`
    {
        void add (const uint8_t* message, int length);
        void send (MIDIAlias& target, const void* player) const;

        std::vector<uint8_t> bytes;
        std::vector<int> lengths;
    };

    void onUMPPacket (const uint8_t* packet) REQUIRES (tunnelLock) override;
    void onMIDI1Message (const MIDIMessage& message, int group) REQUIRES (midiLock) override;

    MIDI2Translator translator;
    Mutex tunnelLock; // one for each direction
    Mutex midiLock;
    Messages* tunnelMessages GUARDED_BY (tunnelLock) = nullptr;
    Messages* midiMessages GUARDED_BY (midiLock) = nullptr;
};

} // namespace Tr
