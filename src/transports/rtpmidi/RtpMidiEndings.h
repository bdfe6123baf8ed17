#pragma once

#include "midi/ports/HeldNotes.h"

#include <cstdint>
#include <limits>
#include <map>
#include <optional>
#include <span>
#include <utility>
#include <vector>

namespace Tr
{

// Datagrams get lost, and a note whose end is lost sounds for ever. So the end of each note, pedal and bend
// is sent three more times, unless that is on again by then, or still on: a key can be struck twice. As long
// as the peer answers nothing it comes some more times: a pause of the network that is too short to be
// noticed swallows them all. Plain code, with times in milliseconds; one thread at a time uses it.
class RtpMidiEndings
{
public:
    void sent (std::span<const uint8_t> message, int64_t now); // Hears of every message.

    // To be sent again. `answered` is when the last question was asked that the peer has answered; without it
    // he is there. What he says unasked proves little: just after a pause he may be heard, and not hear yet.
    std::vector<HeldNotes::Message> takeDue (int64_t now,
                                             int64_t answered = std::numeric_limits<int64_t>::max());

    // What was taken last may be lost altogether: the peer should be asked.
    bool isUnsure() const { return unsure; }

    std::optional<int64_t> getNextDue() const;

    // Whether an end and all its repeats may be among so many packets that are missing in a row.
    static bool canBeAmong (int missingPackets, int64_t milliseconds);

private:
    struct Ending
    {
        HeldNotes::Message message;
        int64_t sent;
        size_t repeats = 0;

        int64_t due() const;
    };

    struct Key
    {
        int beginnings = 0; // that have no end yet
        int64_t struck = 0;
    };

    bool stillSounds (std::span<const uint8_t> note, int64_t now);

    std::vector<Ending> endings;
    bool unsure = false;
    std::map<std::pair<int, uint8_t>, Key> keys; // by channel and number
};

} // namespace Tr
