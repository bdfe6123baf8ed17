#pragma once

#include "midi/ports/HeldNotes.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

// The content of RTP packets with MIDI.
namespace Tr
{

// Calls the function for each message, and for each piece of a SysEx. All pieces but the first begin with
// data bytes or F7. ByteParser joins them.
void parseRtpMidiCommandList (std::span<const uint8_t> list, bool firstHasDelta,
                              const std::function<void (std::span<const uint8_t>)>& function);

// Whether the list begins with a piece of a SysEx that began in an earlier packet.
bool continuesSysEx (std::span<const uint8_t> list, bool firstHasDelta);

// Returns the ends of notes, pedals and pitch bends in a recovery journal, which repeats the content of
// earlier packets. Empty if the journal is malformed.
std::optional<std::vector<HeldNotes::Message>> readRtpMidiJournal (std::span<const uint8_t> journal);

} // namespace Tr
