#pragma once

#include "midi/ports/MIDIMessage.h"
#include "midi2/MIDI2Translator.h"
#include "platform/lock.h"

#include <cstdint>
#include <vector>

namespace Tr
{

class MIDIAlias;

// Carries what a MIDI 2.0 device translates: MIDI 1.0 messages leave as tunnel messages, and these come back
// as MIDI 1.0. Any thread may call. Nothing is sent under a lock, and the object is shared, because what it
// sends may end the device.
class MIDI2Translation : private MIDI2Translator::Listener
{
public:
    MIDI2Translation() { translator.listener = this; }

    // One whole message each. False when there was nothing to translate: then it goes on as it is. The player
    // is who the notes belong to.
    bool sendAsTunnel (const MIDIMessage& message, MIDIAlias& target);
    bool sendFromTunnel (const MIDIMessage& message, MIDIAlias& target, const void* player);

private:
    struct Messages // one behind the other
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
