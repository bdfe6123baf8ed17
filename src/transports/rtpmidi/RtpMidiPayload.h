#pragma once

#include "midi/ports/HeldNotes.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

// What RTP packets with MIDI hold.
namespace Tr
{

// Calls the function for each message, and for each piece of a SysEx: those that follow a first one begin
// with data bytes or F7, and ByteParser joins them.
void parseRtpMidiCommandList (std::span<const uint8_t> list, bool firstHasDelta,
                              const std::function<void (std::span<const uint8_t>)>& function);

// Whether the list begins with a piece of a SysEx that has begun before.
bool continuesSysEx (std::span<const uint8_t> list, bool firstHasDelta);

// A recovery journal tells what the packets before held. Returns the ends of notes, pedals and bends there;
// nothing when the journal is malformed.
std::optional<std::vector<HeldNotes::Message>> readRtpMidiJournal (std::span<const uint8_t> journal);

} // namespace Tr
