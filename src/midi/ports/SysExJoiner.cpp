#include "midi/ports/SysExJoiner.h"

namespace Tr
{

SysExJoiner::Bytes SysExJoiner::join (const MIDIMessage& message, std::vector<uint8_t>& whole)
{
    constexpr uint8_t start = 0xF0, end = 0xF7;
    constexpr size_t longest = 1 << 20; // A SysEx that never ends must not take all memory.
    const Bytes bytes (message.data, static_cast<size_t> (message.length));
    const bool isStart = bytes.front() == start, isLast = bytes.back() == end;
    if (isStart ? isLast : bytes.front() >= 0x80 && bytes.front() != end)
        return bytes;

    const std::lock_guard hold (lock);
    if (isStart)
        sysEx.clear();
    else if (sysEx.empty())
        return bytes;
    sysEx.insert (sysEx.end(), bytes.begin(), bytes.end());
    if (! isLast && sysEx.size() < longest)
        return {};
    whole.swap (sysEx);
    sysEx.clear();
    return whole;
}

void SysExJoiner::reset()
{
    const std::lock_guard hold (lock);
    sysEx.clear();
}

} // namespace Tr
