#pragma once

#include "midi/ports/MIDIMessage.h"

#include <cstdint>
#include <mutex>
#include <span>
#include <vector>

namespace Tr
{

// For an output that several senders share. A SysEx may come in pieces, and messages of other senders between
// them: those go out first, and the SysEx when it is whole. Any thread may call.
class SysExJoiner
{
public:
    using Bytes = std::span<const uint8_t>;

    // What goes out now: the message itself, or the SysEx that it ends, which `whole` then holds. Nothing
    // while the rest is to come.
    Bytes join (const MIDIMessage& message, std::vector<uint8_t>& whole);

    void reset();

private:
    std::mutex lock; // Guards what came so far of a SysEx that has not ended.
    std::vector<uint8_t> sysEx;
};

} // namespace Tr
