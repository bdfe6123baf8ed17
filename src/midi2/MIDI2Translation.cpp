#include "midi2/MIDI2Translation.h"

#include "midi/ports/MidiManager.h"
#include "midi2/UmpTunnel.h"
#include "platform/lock.h"

namespace Tr
{

void MIDI2Translation::Messages::add (const uint8_t* message, int length)
{
    bytes.insert (bytes.end(), message, message + length);
    lengths.push_back (length);
}

void MIDI2Translation::Messages::send (MIDIAlias& target, const void* player) const
{
    auto* const manager = MidiManager::getExisting();
    const auto* place = bytes.data();
    for (const int length : lengths)
    {
        MIDIMessage message (place, length);
        if (manager != nullptr)
            manager->sendToAlias (&target, message, player);
        place += length;
    }
}

bool MIDI2Translation::sendAsTunnel (const MIDIMessage& message, MIDIAlias& target)
{
    if (umpTunnel::isTunnel ({ message.data, static_cast<size_t> (message.length) }))
        return false;
    Messages messages;
    {
        const Lock hold (tunnelLock);
        tunnelMessages = &messages;
        if (! translator.midi1ToUMP (message))
            return false;
    }
    messages.send (target, nullptr);
    return true;
}

bool MIDI2Translation::sendFromTunnel (const MIDIMessage& message, MIDIAlias& target, const void* player)
{
    std::array<uint8_t, maxUmpPacketSize> packet;
    umpTunnel::unpack ({ message.data, static_cast<size_t> (message.length) }, packet);
    Messages messages;
    {
        const Lock hold (midiLock);
        midiMessages = &messages;
        if (! translator.umpToMIDI1 (packet.data()))
            return false;
    }
    messages.send (target, player);
    return true;
}

void MIDI2Translation::onUMPPacket (const uint8_t* packet)
{
    std::array<uint8_t, umpTunnel::maxLength> message;
    tunnelMessages->add (message.data(), umpTunnel::pack (packet, message));
}

void MIDI2Translation::onMIDI1Message (const MIDIMessage& message, int)
{
    midiMessages->add (message.data, message.length);
}

} // namespace Tr
