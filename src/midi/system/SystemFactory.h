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

    // Called by the port objects. Opens the port that the descriptor names. Returns null if that fails, for
    // example if another port object still has a virtual port open. `error` then gets the text for the user,
    // if there is one.
    virtual std::shared_ptr<platform::MidiPort> openPort (const MidiDeviceDescriptor& descriptor,
                                                          Tarv::BString& error) = 0;
};

} // namespace Tr
