#include "qtmnp/session/MIDI_Port.h"

#include "platform/lock.h"

void MIDI_Port::forwardMidi (const uint8_t* bytes, int length)
{
    if (const auto receiver = getMidiReceiver())
        receiver->sendMidi (bytes, length);
}

void MIDI_Port::forwardOsc (const uint8_t* bytes, int length)
{
    if (const auto receiver = getOscReceiver())
        receiver->sendOsc (bytes, length);
}

// After the swap, the parameter holds the old receiver. It is destroyed after the lock is released, because
// its destructor may run other code.
void MIDI_Port::setMidiReceiver (std::shared_ptr<MIDI_Port> receiver)
{
    const Lock hold (linkLock);
    midiReceiver.swap (receiver);
}

void MIDI_Port::setOscReceiver (std::shared_ptr<MIDI_Port> receiver)
{
    const Lock hold (linkLock);
    oscReceiver.swap (receiver);
}

std::shared_ptr<MIDI_Port> MIDI_Port::getMidiReceiver() const
{
    const Lock hold (linkLock);
    return midiReceiver;
}

std::shared_ptr<MIDI_Port> MIDI_Port::getOscReceiver() const
{
    const Lock hold (linkLock);
    return oscReceiver;
}

void MIDI_Port::removeReceiver (const MIDI_Port* leaving)
{
    std::shared_ptr<MIDI_Port> midi, osc;
    const Lock hold (linkLock);
    if (midiReceiver.get() == leaving)
        midi.swap (midiReceiver);
    if (oscReceiver.get() == leaving)
        osc.swap (oscReceiver);
}
