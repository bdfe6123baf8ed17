#pragma once

#include "foundation/BString.h"
#include "midi/ports/MidiDeviceFactory.h"
#include "platform/midi_ports.h"

#include <memory>

namespace Tr
{

// A family whose ports belong to the computer's MIDI system. Its port objects are SystemInput and
// SystemOutput.
class SystemFactory : public MidiDeviceFactory
{
public:
    std::unique_ptr<MidiDeviceBase> createPort (const MidiDeviceDescriptor& descriptor) override;

    // For the port objects. Opens what the descriptor names, for one port object at a time. Returns null if
    // that fails. Then `error` is the text for the user, if there is one.
    virtual std::shared_ptr<platform::MidiPort> openPort (const MidiDeviceDescriptor& descriptor,
                                                          Tarv::BString& error) = 0;
};

} // namespace Tr
