#pragma once

#include <bitset>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>

// What RTP packets with MIDI hold.
namespace Tr
{

// Calls the function for each message, and for each piece of a SysEx: those that follow a first one begin
// with data bytes or F7, and ByteParser joins them.
void parseRtpMidiCommandList (std::span<const uint8_t> list, bool firstHasDelta,
                              const std::function<void (std::span<const uint8_t>)>& function);

// One bit for each note of each channel: 128 * channel + note.
using RtpMidiNotes = std::bitset<16 * 128>;

// A recovery journal tells what the packets before held. Returns the notes that have ended there; nothing
// when the journal is malformed.
std::optional<RtpMidiNotes> readRtpMidiJournal (std::span<const uint8_t> journal);

} // namespace Tr
