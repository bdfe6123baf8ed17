#pragma once

#include "foundation/BString.h"
#include "foundation/net/BNetAddress.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>

// The datagrams of RTP-MIDI. On its two ports a session exchanges commands, which invite, end and measure;
// MIDI comes as RTP packets on the data port. All numbers are big-endian.
namespace Tr
{

// One datagram on its way out.
class RtpMidiPacket
{
public:
    enum Command : uint16_t
    {
        invitation = 0x494E,   // IN
        accepted = 0x4F4B,     // OK
        rejected = 0x4E4F,     // NO
        bye = 0x4259,          // BY
        clockSync = 0x434B,    // CK
        feedback = 0x5253,     // RS
        bitrateLimit = 0x524C, // RL
    };

    using Times = std::array<uint64_t, 3>;

    static constexpr int longestName = 98;

    // IN, OK, NO or BY. A name that is too long is cut.
    RtpMidiPacket& makeSessionCommand (Command, uint32_t token, uint32_t ssrc, const Tarv::BString& name);

    // The count says which of the times are known: 0 for the first one, 2 for all.
    RtpMidiPacket& makeClockSync (uint32_t ssrc, int count, const Times&);

    RtpMidiPacket& makeFeedback (uint32_t ssrc, uint16_t sequence);

    // One MIDI message, or as much of a long one from `offset` on as a datagram holds. Returns how much that
    // is.
    int makeMidi (uint16_t sequence, uint32_t timestamp, uint32_t ssrc, std::span<const uint8_t> message,
                  int offset);

    std::span<const uint8_t> data() const { return { storage.data(), static_cast<size_t> (length) }; }

private:
    static constexpr int largest = 1400;

    void begin (Command);
    void add (uint64_t number, int bytes);

    int length = 0;
    std::array<uint8_t, largest> storage;
};

// What came in. The spans lie in the datagram.

// The fields of IN, OK, NO and BY.
struct RtpMidiSessionCommand
{
    uint32_t token = 0, ssrc = 0;
    Tarv::BString name;
};

struct RtpMidiClockSync
{
    uint32_t ssrc = 0;
    int count = 0;
    RtpMidiPacket::Times times{};
};

struct RtpMidiContent
{
    uint16_t sequence = 0;
    uint32_t timestamp = 0, ssrc = 0;
    bool isWhole = false; // The list of commands lies within the datagram.
    bool firstHasDelta = false;
    bool hasJournal = false; // The sender says so; there may be none.
    std::span<const uint8_t> list, journal;
};

// The command of a datagram that is one, known or not.
std::optional<uint16_t> readSessionPacket (std::span<const uint8_t> datagram);

bool hasSessionName (uint16_t command); // IN, OK, NO and BY

// Too short for its command. The readers below want datagrams that aren't.
bool isTruncated (std::span<const uint8_t> datagram);

RtpMidiSessionCommand readSessionCommand (std::span<const uint8_t> datagram);
RtpMidiClockSync readClockSync (std::span<const uint8_t> datagram);
uint32_t readBitrateLimit (std::span<const uint8_t> datagram);

// The session's number, which its sender has in all datagrams; 0 where there is none.
uint32_t readSsrc (std::span<const uint8_t> datagram);
std::optional<RtpMidiContent> readMidi (std::span<const uint8_t> datagram);

// For the log.
Tarv::BString appleMidiCommandName (uint16_t command);
Tarv::BString describeRtpMidiPacket (std::span<const uint8_t> datagram);

// Clocks and reports, and MIDI, are logged only while that is wanted.
bool isRtpMidiPacketLogged (std::span<const uint8_t> datagram);

// An unset address is not named.
void logRtpMidiPacket (const Tarv::BString& sessionName, bool isReceived, std::span<const uint8_t> datagram,
                       const Tarv::BNetAddress&);

} // namespace Tr
