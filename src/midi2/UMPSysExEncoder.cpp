#include "midi2/UMPSysExEncoder.h"

#include <algorithm>

namespace Tr
{

void UMPSysExEncoder::encode (const uint8_t* bytes, int length)
{
    enum Status
    {
        complete,
        start,
        goesOn,
        end
    };

    const auto* const last = bytes + length - 1; // the F7
    bool isFirst = true;
    ++bytes;
    do
    {
        const auto count = std::min<std::ptrdiff_t> (last - bytes, 6);
        const bool isLast = last - bytes <= 6;
        const int status = isLast ? (isFirst ? complete : end) : (isFirst ? start : goesOn);
        uint8_t packet[8] = { static_cast<uint8_t> (0x30 | group),
                              static_cast<uint8_t> (status << 4 | static_cast<int> (count)) };
        std::transform (bytes, bytes + count, packet + 2, [] (uint8_t byte) { return byte & 0x7F; });
        listener.onSysExPacket (packet);
        bytes += count;
        isFirst = false;
    } while (bytes < last);
}

} // namespace Tr
