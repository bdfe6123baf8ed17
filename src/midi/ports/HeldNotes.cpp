#include "midi/ports/HeldNotes.h"

namespace Tr
{

void HeldNotes::follow (const uint8_t* bytes, int length)
{
    const std::lock_guard hold (lock);
    parser.parse (bytes, length, *this);
}

void HeldNotes::followMessage (const uint8_t* message, int length)
{
    if (length != 3 || message[0] < 0x80 || message[0] >= 0xC0 || ((message[1] | message[2]) & 0x80) != 0)
        return;
    const std::lock_guard hold (lock);
    parsed (message, length);
}

void HeldNotes::parsed (const uint8_t* data, int length)
{
    constexpr uint8_t damperPedal = 64, allSoundOff = 120, resetControllers = 121, allNotesOff = 123;
    if (length != 3)
        return;

    auto& channel = channels[data[0] & 0x0F];
    const auto number = data[1], value = data[2];
    switch (data[0] & 0xF0)
    {
        case 0x80:
            channel.notes.reset (number);
            break;
        case 0x90:
            channel.notes.set (number, value > 0);
            break;
        case 0xB0:
            if (number == damperPedal)
                channel.pedal = value >= 64;
            else if (number == resetControllers)
                channel.pedal = false;
            else if (number == allSoundOff || number >= allNotesOff)
                channel.notes.reset();
            break;
        default:
            break;
    }
}

std::vector<uint8_t> HeldNotes::takeReleases()
{
    std::vector<uint8_t> messages;
    const std::lock_guard hold (lock);
    for (uint8_t number = 0; number < channels.size(); ++number)
    {
        auto& channel = channels[number];
        if (channel.pedal)
            messages.insert (messages.end(), { static_cast<uint8_t> (0xB0 | number), 64, 0 });
        for (uint8_t note = 0; note < channel.notes.size(); ++note)
            if (channel.notes[note])
                messages.insert (messages.end(), { static_cast<uint8_t> (0x80 | number), note, 64 });
        channel = {};
    }
    parser.reset();
    return messages;
}

} // namespace Tr
