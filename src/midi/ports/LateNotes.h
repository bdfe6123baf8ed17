#pragma once

#include "midi/ports/HeldNotes.h"

#include <cstdint>
#include <vector>

namespace Tr
{

// When a silence of the network is over, all that was played meanwhile comes at once. Notes that are over by
// then are left out: for a moment each beginning waits here, and its end takes it away again. Guarded by its
// owner.
class LateNotes
{
public:
    static constexpr int moment = 200; // milliseconds; what is left begins then

    // Whether the message goes no further. `heldNotes` are those that began before.
    bool take (const uint8_t* message, int length, const HeldNotes& heldNotes);

    // What is left, in its order.
    std::vector<HeldNotes::Message> takeAll();

private:
    bool remove (uint8_t channel, uint8_t note);

    std::vector<HeldNotes::Message> waiting;
};

} // namespace Tr
