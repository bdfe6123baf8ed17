#pragma once

#include "midi/ports/HeldNotes.h"

#include <cstdint>
#include <map>
#include <span>
#include <utility>

namespace Tr
{

// Peers send the ends of notes, pedals and bends again, in case one got lost: see RtpMidiEndings. Who has
// heard an end needs no other one. Ends of which nothing is known always pass, since people use them against
// hanging notes. Plain code, with times in milliseconds; one thread at a time uses it.
class RtpMidiRepeats
{
public:
    // Hears of every message of the peer. True: this one only repeats an end.
    bool isRepeat (std::span<const uint8_t> message, int64_t now);

private:
    struct Thing
    {
        int beginnings = 0; // that have no end yet; a key can be struck twice
        HeldNotes::Message end{};
        int64_t ended = 0;
    };

    std::map<std::pair<int, uint8_t>, Thing> things; // notes, pedals and wheels, by status and number
};

} // namespace Tr
