#include "midi2/UMPSysExEncoder.h"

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
        const bool isLast = last - bytes <= 6;
        const int count = isLast ? static_cast<int> (last - bytes) : 6;
        const int status = isLast ? (isFirst ? complete : end) : (isFirst ? start : goesOn);
        uint8_t packet[8] = { static_cast<uint8_t> (0x30 | group),
                              static_cast<uint8_t> (status << 4 | count) };
        for (int i = 0; i < count && i < 6; ++i) // `i < 6` tells the compiler that the packet is large enough
            packet[2 + i] = bytes[i] & 0x7F;
        listener.onSysExPacket (packet);
        bytes += count;
        isFirst = false;
    } while (bytes < last);
}

} // namespace Tr
