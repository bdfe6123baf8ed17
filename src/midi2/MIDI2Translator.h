#pragma once

#include "midi/ports/MIDIMessage.h"
#include "midi2/UMPSysExDecoder.h"
#include "midi2/UMPSysExEncoder.h"
#include "midi2/UmpFormat.h"

#include <array>
#include <atomic>
#include <cstdint>

namespace Tr
{

// Translates MIDI 1.0 messages to Universal MIDI Packets and back.
//
// Each direction takes one thread at a time; the two may run side by side. The listener is called on the same
// thread, before the translation returns. No short message allocates.
class MIDI2Translator : private UMPSysExEncoder::Listener, private UMPSysExDecoder::Listener
{
public:
    class Listener
    {
    public:
        virtual ~Listener() = default;

        // Valid during the call; see umpPacketSize.
        virtual void onUMPPacket (const uint8_t* packet) = 0;

        // The group is that of the packet. The message has no time and no source.
        virtual void onMIDI1Message (const MIDIMessage& message, int group) = 0;
    };

    MIDI2Translator();

    // To be set before the first translation, or while there is none. Without a listener nothing is
    // translated.
    Listener* listener = nullptr;
    int outputGroup = 0;
    int inputGroupFilter = -1; // Packets of all other groups are refused; -1: none is.

    // Channel messages travel as they are instead of with the long values of MIDI 2.0.
    bool usesMIDI1Protocol = false;

    // One whole message. False when nothing came out.
    bool midi1ToUMP (const MIDIMessage& message);

    // One whole packet. False when MIDI 1.0 has nothing for it. A SysEx comes out when it is complete.
    bool umpToMIDI1 (const uint8_t* packet);

    // Any thread may call it: the next umpToMIDI1 forgets all SysEx that has begun, because something between
    // was lost.
    void dropOpenSysEx() { isDropDue = true; }

private:
    struct Parameter // that a channel has selected
    {
        enum Kind
        {
            none,
            registered,
            assignable
        };

        Kind kind = none;
        bool hasMSB = false, hasLSB = false, hasData = false;
        uint8_t msb = 0, lsb = 0, data = 0;
    };

    struct BankSelect // one half of it
    {
        uint8_t value = 0;
        int64_t time = never;

        static constexpr int64_t never = -1000000;
    };

    void sendChannelPacket (int status, int number, int detail, uint32_t value);
    void noteToUMP (const uint8_t* bytes);
    void channelMessageToUMP (const uint8_t* bytes);
    void programChangeToUMP (const uint8_t* bytes);
    void controlChangeToUMP (int channel, uint8_t controller, uint8_t value);
    bool channelPacketToMIDI1 (const uint8_t* packet);

    void onSysExPacket (const uint8_t* packet) override;
    void onSysEx7Message (int group, const MIDIMessage& message) override;

    std::array<Parameter, 16> parameters;
    BankSelect bankMSB, bankLSB; // One pair serves all channels.
    UMPSysExEncoder encoder;
    UMPSysExDecoder decoder;
    std::atomic<bool> isDropDue{ false };
};

} // namespace Tr
