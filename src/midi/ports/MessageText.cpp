#include "midi/ports/MessageText.h"

#include "midi/ports/ByteParser.h"
#include "midi/ports/MIDIMessage.h"

namespace Tr
{

using Tarv::BString;

namespace
{

// Describes a message without its channel. The message must have the length that belongs to its status.
BString textOf (int kind, int d1, int d2)
{
    switch (kind)
    {
        case 0x80:
            return BString::format ("Note Off %d Velocity %d", d1, d2);
        case 0x90:
            return BString::format ("Note On %d Velocity %d", d1, d2);
        case 0xA0:
            return BString::format ("Aftertouch Note %d Value %d", d1, d2);
        case 0xB0:
            return BString::format ("CC #%d Value %d", d1, d2);
        case 0xC0:
            return BString::format ("Program Change %d", d1);
        case 0xD0:
            return BString::format ("Channel Pressure %d", d1);
        case 0xE0:
            return BString::format ("Pitch Bend %d", d2 * 128 + d1 - 8192);
        case 0xF1:
            return BString::format ("MTC Quarter Frame %d, %d", d1 >> 4, d1 & 15); // piece, value
        case 0xF2:
            return BString::format ("Song Position Pointer %d", d2 * 128 + d1);
        case 0xF3:
            return BString::format ("Song Select %d", d1);
        case 0xF6:
            return "Tune Request";
        case 0xF8:
            return "Timing Clock";
        case 0xFA:
            return "Start";
        case 0xFB:
            return "Continue";
        case 0xFC:
            return "Stop";
        case 0xFE:
            return "Active Sensing";
        case 0xFF:
            return "Reset";
        default:
            return {};
    }
}

} // namespace

BString midiMessageToText (const MIDIMessage& message)
{
    const auto status = message.length > 0 ? message.data[0] : uint8_t{ 0 };
    if (status < 0x80 || message.length != midiMessageLength (status))
        return BString::hexDump (message.data, message.length);

    const auto d1 = message.length > 1 ? message.data[1] : 0;
    const auto d2 = message.length > 2 ? message.data[2] : 0;
    if (status >= 0xF0)
        return textOf (status, d1, d2);
    return BString::format ("Channel %d ", (status & 15) + 1) + textOf (status & 0xF0, d1, d2);
}

} // namespace Tr
