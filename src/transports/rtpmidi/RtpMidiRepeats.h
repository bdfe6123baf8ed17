#pragma once

#include "midi/ports/HeldNotes.h"

#include <cstdint>
#include <limits>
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

    // Whether he sends ends again at all. Other devices do it by chance too: they may say before each note
    // that the wheel rests.
    bool areSent() const { return hasRepeated; }

private:
    struct Thing
    {
        int beginnings = 0; // that have no end yet; a key can be struck twice
        HeldNotes::Message end{};
        int64_t ended = std::numeric_limits<int64_t>::min() / 2;
        int repeats = 0; // of this end
    };

    bool hasRepeated = false;

    std::map<std::pair<int, uint8_t>, Thing> things; // notes, pedals and wheels, by status and number
};

} // namespace Tr
