#pragma once

#include "midi/devices/Device.h"
#include "midi/ports/MidiDeviceDescriptor.h"

#include <memory>

namespace Tr
{

// Names a MIDI port on a serial port.
class SerialMIDIPortDescriptor : public MidiDeviceDescriptor
{
public:
    SerialMIDIPortDescriptor (MidiDeviceFactory* family, bool input, Device& serialPort,
                              const Tarv::BString& midiName) :
        MidiDeviceDescriptor (family, input, serialPort.getIndex(),
                              midiName.isEmpty() ? serialPort.getName() : midiName, makePortId (serialPort),
                              {}, {}, "Tarv Software"),
        device (&serialPort)
    {
    }

    // Returns `portId`: the index of the serial port, in hexadecimal.
    static Tarv::BString makePortId (const Device& serialPort)
    {
        return Tarv::BString::format ("%08X", static_cast<unsigned> (serialPort.getIndex()));
    }

    std::unique_ptr<MidiDeviceDescriptor> clone() const override
    {
        return std::unique_ptr<MidiDeviceDescriptor> (new SerialMIDIPortDescriptor (*this));
    }

    Device* device; // not owned; may be an alias
};

} // namespace Tr
